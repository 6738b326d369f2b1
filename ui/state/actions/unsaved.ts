import { isSame } from "../../../common/isSame.ts"
import { mergeEdits } from "../../../common/mergeEdits.ts"
import type { Unsaved } from "../../../common/records/workspace.ts"
import { withoutKey } from "../changes.ts"
import type { Slice } from "../slice.ts"
import { type FormKey, shownForm } from "../unsaved/unsaved.ts"
import type { WorkspaceState } from "../workspaceState.ts"

type Forms = WorkspaceState["unsaved"]

/** What lies in the forms. Only the user's own word throws it away. */
export interface UnsavedActions {
  /** `stored` is what the form is filled with while nothing is typed. */
  typeInto: <Form extends object>(key: FormKey, stored: Form, fields: Partial<Form>) => void
  discardUnsaved: (key: FormKey) => void
  /** For a record whose form is kept by its name, when it gets another one. */
  moveUnsaved: (from: FormKey, to: FormKey) => void
  /** `write` answers the form as it was saved, or null when it was not. What is typed meanwhile stays. */
  saveUnsaved: <Form extends object>(key: FormKey, write: () => Promise<Form | null>) => Promise<boolean>
}

export const unsavedActions: Slice<UnsavedActions> = (set, get) => ({
  typeInto: (key, stored, fields) =>
    set(({ unsaved }) => {
      const { isSaving, from } = unsaved[key] ?? {}
      const now = { ...shownForm(unsaved[key], stored), ...fields }
      if (isSaving && from) return withForm(unsaved, key, { from, now, isSaving })
      return withForm(unsaved, key, { from: stored, now })
    }),

  discardUnsaved: (key) => set(({ unsaved }) => ({ unsaved: withoutKey(unsaved, key) })),

  moveUnsaved: (from, to) =>
    set(({ unsaved }) => {
      const form = unsaved[from]
      return form ? { unsaved: { ...withoutKey(unsaved, from), [to]: form } } : {}
    }),

  async saveUnsaved(key, write) {
    const typed = get().unsaved[key]
    if (typed) set(({ unsaved }) => ({ unsaved: { ...unsaved, [key]: { ...typed, isSaving: true } } }))
    let written: object | null = null
    try {
      written = await write()
    } finally {
      set(({ unsaved }) => (typed ? withoutSaved(unsaved, key, typed.now, written) : {}))
    }
    return written !== null
  },
})

/** What was typed while the form was being saved stays in it. */
function withoutSaved(unsaved: Forms, key: FormKey, typed: object, written: object | null): Partial<WorkspaceState> {
  const { from, now } = unsaved[key] ?? {}
  if (!from || !now) return {}
  if (!written) return { unsaved: { ...unsaved, [key]: { from, now } } }
  return withForm(unsaved, key, { from: written, now: mergeEdits(typed, written, now) })
}

/** A form in which nothing is changed any more holds nothing. */
function withForm(unsaved: Forms, key: FormKey, form: Unsaved): Pick<WorkspaceState, "unsaved"> {
  const others = withoutKey(unsaved, key)
  return { unsaved: !form.isSaving && isSame(form.now, form.from) ? others : { ...others, [key]: form } }
}
