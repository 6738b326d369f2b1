import { useRef } from "react"

/** True from the first time on. What opens needs no place before that, and keeps it so that it can close with motion. */
export function useWasEver(isSo: boolean): boolean {
  const was = useRef(false)
  was.current ||= isSo
  return was.current
}
