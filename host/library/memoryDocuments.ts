import { keepNewest } from "./keepNewest.ts"

const MAX_DOCUMENTS = 60
const KEY_RE = /^[\w.-]{1,80}$/
const MAX_HTML_CHARS = 8_000_000
/** What is registered under it is served for a check: its calls have no effect. */
export const DOC_CHECK_PREFIX = "chk-"

/** Documents that are served without being in the Library, for as long as the application runs. */
export interface MemoryDocuments {
  get(key: string): string | undefined
  /** Keeps the newest ones. False: nothing was registered. */
  put(key: string, html: string): boolean
  /** Serves a document while `use` runs, under an address that nobody else knows. */
  lend<T>(prefix: string, html: string, use: (url: string) => Promise<T>): Promise<T>
}

export function createMemoryDocuments(): MemoryDocuments {
  /** In the order in which they were registered. */
  const documents = new Map<string, string>()
  let lentCount = 0

  return {
    get: (key) => documents.get(key),

    put(key, html) {
      if (!isDocumentKey(key) || typeof html !== "string" || html.length > MAX_HTML_CHARS) return false
      keepNewest(documents, key, html, MAX_DOCUMENTS)
      return true
    },

    async lend(prefix, html, use) {
      const key = `${prefix}${Date.now().toString(36)}-${++lentCount}`
      documents.set(key, html)
      try {
        return await use(`pmr-doc://mem/${key}`)
      } finally {
        documents.delete(key)
      }
    },
  }
}

export const isDocumentKey = (key: unknown): key is string => typeof key === "string" && KEY_RE.test(key)
