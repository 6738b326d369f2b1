import { useState } from "react"

const isSame = (a: unknown, b: unknown): boolean => a === b || JSON.stringify(a) === JSON.stringify(b)

/** A copy to edit. Whoever else stores the record meanwhile replaces the fields that they changed, and no others. */
export function useEditedRecord<Item extends { readonly id: string }>(stored: Item) {
  const [base, setBase] = useState(stored)
  const [draft, setDraft] = useState(stored)
  if (base !== stored) {
    setBase(stored)
    setDraft(followStored(draft, base, stored))
  }
  return {
    draft,
    isDirty: !isSame(draft, stored),
    patch: (fields: Partial<Item>) => setDraft((before) => ({ ...before, ...fields })),
  }
}

export function followStored<Item extends { readonly id: string }>(draft: Item, base: Item, stored: Item): Item {
  if (stored.id !== base.id || isSame(draft, base)) return stored
  const edits = Object.entries(draft).filter(([name, value]) => {
    const before = base[name as keyof Item]
    return !isSame(value, before) && isSame(stored[name as keyof Item], before)
  })
  return { ...stored, ...Object.fromEntries(edits) }
}
