import { useMemo } from "react"
import type { KnownForm } from "../../../common/mergeEdits.ts"
import { useAppStore } from "../store.ts"
import { type FormKey, shownForm } from "./unsaved.ts"

/**
 * A form whose text is kept until it is saved or thrown away, whatever becomes of the form meanwhile. `stored` is the
 * record as it is saved, or the empty form of a new one.
 */
export function useUnsaved<Form extends object>(key: FormKey, stored: Form & KnownForm<Form>) {
  const unsaved = useAppStore((state) => state.unsaved[key])
  const form = useMemo(() => shownForm(unsaved, stored), [unsaved, stored])
  const { typeInto, discardUnsaved, saveUnsaved } = useAppStore.getState()
  return {
    form,
    isEdited: unsaved !== undefined,
    change: (fields: Partial<Form>) => typeInto(key, stored, fields),
    discard: () => discardUnsaved(key),
    save: (write: () => Promise<Form | null>) => saveUnsaved(key, write),
  }
}
