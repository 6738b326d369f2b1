import * as Y from "yjs"
import { base64ToBytes, bytesToBase64 } from "../../../common/base64.ts"

/**
 * Edits of one person in one document that the server has not got when the document is closed, or the page with it. The
 * closed copy sends them once the server answers, or else the next opening. Edits that are kept or sent twice do no harm.
 */
export class UnsentEdits {
  readonly #key: string

  constructor(docId: string, email: string) {
    this.#key = `pmr.collab.unsent.${docId}.${email}`
  }

  read(): Uint8Array | null {
    try {
      const stored = localStorage.getItem(this.#key)
      return stored ? base64ToBytes(stored) : null
    } catch {
      return null
    }
  }

  keep(edits: readonly Uint8Array[]): void {
    if (edits.length === 0) return
    const before = this.read()
    try {
      localStorage.setItem(this.#key, bytesToBase64(Y.mergeUpdates(before ? [before, ...edits] : [...edits])))
    } catch {
      // No room, or no storage: the open copy still holds them.
    }
  }

  forget(): void {
    try {
      localStorage.removeItem(this.#key)
    } catch {
      // Without a storage nothing was kept.
    }
  }
}
