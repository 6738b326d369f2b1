import { useEffect, useState } from "react"
import { quietly } from "../../state/quietly.ts"

/**
 * Hands an artifact to the host and answers the address under which a frame can show it: undefined while the host has not
 * answered, null when it cannot be shown. An answer for an older artifact is not used.
 */
export function useShownArtifact(
  key: string,
  register: ((key: string) => Promise<boolean>) | undefined,
): string | null | undefined {
  const [shown, setShown] = useState<{ readonly key: string; readonly isShown: boolean }>()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for all that is registered
  useEffect(() => {
    let isOld = false
    void quietly(register?.(key)).then((answer) => {
      if (!isOld) setShown({ key, isShown: answer === true })
    })
    return () => {
      isOld = true
    }
  }, [key])
  if (shown?.key !== key) return undefined
  return shown.isShown ? `pmr-doc://mem/${key}` : null
}
