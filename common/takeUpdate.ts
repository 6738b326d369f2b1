import * as Y from "yjs"
import { SHARED_TEXT } from "./sharedText.ts"

/**
 * Takes an update from elsewhere into a copy of a shared document. Editors do not count an object, or a line end of two
 * characters, as the shared text does: with one in it everything typed would land beside its place. So each copy removes
 * them before anybody hears of the update. Fails when it cannot be read.
 */
export function takeUpdate(doc: Y.Doc, update: Uint8Array, origin?: unknown): void {
  const text = doc.getText(SHARED_TEXT)
  const take = (transaction: Y.Transaction) => {
    try {
      Y.applyUpdate(doc, update, origin)
    } finally {
      removeUncounted(text, transaction)
    }
  }
  Y.transact(doc, take, origin, false)
}

function removeUncounted(text: Y.Text, transaction: Y.Transaction): void {
  let lastReturn: Y.Item | null = null
  for (let item = text._start; item; item = item.right) {
    if (item.deleted || !item.countable) continue
    if (!(item.content instanceof Y.ContentString)) {
      item.delete(transaction)
      continue
    }
    const { str } = item.content
    if (str.startsWith("\n")) lastReturn?.delete(transaction)
    const at = str.indexOf("\r")
    lastReturn = at === 0 ? item : null
    // A return becomes an item of its own, and the rest the next one.
    const end = at === 0 ? 1 : at
    if (end > 0 && end < str.length) Y.getItemCleanStart(transaction, Y.createID(item.id.client, item.id.clock + end))
  }
}
