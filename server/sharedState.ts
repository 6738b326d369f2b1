import * as Y from "yjs"
import { isRecord, listOf, parseJson } from "../common/json.ts"
import { SHARED_CHAT_ARRAY, SHARED_TEXT, splicesBetween } from "../common/sharedText.ts"
import { takeUpdate } from "../common/takeUpdate.ts"

/** A co-edited document as it stands: its state in one piece, and its text. */
export interface Snapshot {
  readonly state: Uint8Array
  readonly text: string
}

/** The state with which the copies would begin a document. */
export function firstState(docKind: string, content: string): Uint8Array {
  const shared = new Y.Doc()
  if (docKind !== "chat") shared.getText(SHARED_TEXT).insert(0, content)
  else {
    const items = listOf(parseJson(content)).filter(isRecord)
    shared.getArray(SHARED_CHAT_ARRAY).push(items.map((item) => new Y.Map(Object.entries(item))))
  }
  return Y.encodeStateAsUpdate(shared)
}

export const textOf = (updates: readonly Uint8Array[]): string => load(updates).getText(SHARED_TEXT).toString()

/** The pieces in one. */
export const stateFrom = (updates: readonly Uint8Array[]): Uint8Array => Y.encodeStateAsUpdate(load(updates))

/** Whether a copy could open a document with this state. */
export function isState(bytes: Uint8Array): boolean {
  try {
    Y.applyUpdate(new Y.Doc(), bytes)
    return true
  } catch {
    return false
  }
}

/** A copy also tells who has it open, and clears away who had it open long ago. */
export function isTextEdit(update: Uint8Array): boolean {
  try {
    const { structs } = Y.decodeUpdate(update)
    return (
      structs.length === 0 || structs.some((part) => part instanceof Y.Item && part.content instanceof Y.ContentString)
    )
  } catch {
    return false
  }
}

/** What stands in a document before an edit from outside, and the edit as one more update. Null: nothing to change. */
export function editText(
  updates: readonly Uint8Array[],
  text: string,
): { before: Snapshot; update: Uint8Array } | null {
  const shared = load(updates)
  const content = shared.getText(SHARED_TEXT)
  const before = { state: Y.encodeStateAsUpdate(shared), text: content.toString() }
  if (before.text === text) return null
  const known = Y.encodeStateVector(shared)
  shared.transact(() => {
    for (const { at, remove, insert } of splicesBetween(before.text, text)) {
      content.delete(at, remove)
      content.insert(at, insert)
    }
  })
  return { before, update: Y.encodeStateAsUpdate(shared, known) }
}

/** The messages of a shared chat as its document keeps them. */
export const chatContentOf = (updates: readonly Uint8Array[]): string =>
  JSON.stringify(load(updates).getArray(SHARED_CHAT_ARRAY))

export function load(updates: readonly Uint8Array[]): Y.Doc {
  const shared = new Y.Doc()
  applyAll(shared, updates)
  return shared
}

export function applyAll(shared: Y.Doc, updates: readonly Uint8Array[]): void {
  for (const update of updates) {
    try {
      takeUpdate(shared, update)
    } catch {
      // A broken update is passed over, as the copies do.
    }
  }
}
