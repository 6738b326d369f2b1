import { customAlphabet } from "nanoid"

const COLLAB_CLIENT_ID_KEY = "pmr.collab.clientId"
const randomPart = customAlphabet("0123456789abcdefghijklmnopqrstuvwxyz", 10)

/** By document: the ids under which this page has it open. */
const collabClientIdsInUse = new Map<string, Set<string>>()

/**
 * The id by which the server knows one open copy of a document. A page keeps its id when it loads again; of two copies
 * of one document in the same page each has its own.
 */
export function acquireCollabClientId(docId: string): string {
  const inUse = collabClientIdsInUse.get(docId) ?? new Set()
  const stored = storedClientId()
  const clientId = inUse.has(stored) ? newClientId() : stored
  collabClientIdsInUse.set(docId, inUse.add(clientId))
  return clientId
}

export function releaseCollabClientId(docId: string, clientId: string): void {
  const inUse = collabClientIdsInUse.get(docId)
  inUse?.delete(clientId)
  if (inUse?.size === 0) collabClientIdsInUse.delete(docId)
}

export const isOpenInThisPage = (docId: string): boolean => collabClientIdsInUse.has(docId)

function storedClientId(): string {
  try {
    const stored = sessionStorage.getItem(COLLAB_CLIENT_ID_KEY) ?? ""
    if (stored.length >= 8 && stored.length <= 64) return stored
    const fresh = newClientId()
    sessionStorage.setItem(COLLAB_CLIENT_ID_KEY, fresh)
    return fresh
  } catch {
    // Without a storage the id lasts as long as the copy.
    return newClientId()
  }
}

const newClientId = (): string => `c-${randomPart()}${Date.now().toString(36)}`
