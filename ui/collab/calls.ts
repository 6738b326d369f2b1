import type { CollabPerson } from "../../common/records/account.ts"
import type { CollabDocument, DocumentShare, ShareLink } from "../../common/records/cloudDocuments.ts"
import type { CollabVersion, CollabVersionInput } from "../../common/records/coediting.ts"
import { callServer } from "../account/callServer.ts"
import { trackEvent } from "../account/usageEvents.ts"

/** The friends and teammates with whom the user may share, found by name or address. */
export async function listCollabPeople(search = ""): Promise<readonly CollabPerson[]> {
  return (await callServer("collabPeople", search.trim())).people
}

export const getCollabDoc = (docId: string) => callServer("collabGetDoc", docId)

export async function listSharedWithMe(): Promise<readonly CollabDocument[]> {
  return (await callServer("collabSharedWithMe")).documents
}

/** `lost_at` says when some were lately lost with a damaged file of the server. */
export const listMyCollabDocs = () => callServer("collabMyDocs")

// ---- shares ----

export const listDocShares = (docId: string) => callServer("collabListShares", docId)

/** Also changes the role of somebody who has access. */
export async function addDocShare(
  docId: string,
  share: { readonly user_id?: string; readonly email?: string; readonly role: DocumentShare["role"] },
): Promise<DocumentShare> {
  const stored = await callServer("collabAddShare", docId, share)
  trackEvent("share_created", "person")
  return stored
}

export async function removeDocShare(docId: string, userId: string): Promise<void> {
  await callServer("collabRemoveShare", docId, userId)
}

/** `rotate` makes a new code, and the old one stops working. */
export async function setShareLink(docId: string, role: ShareLink["role"], rotate = false): Promise<ShareLink> {
  const link = await callServer("collabSetShareLink", docId, role, rotate)
  trackEvent("share_created", role)
  return link
}

export async function disableShareLink(docId: string): Promise<void> {
  await callServer("collabDisableShareLink", docId)
}

/** Takes the code or the whole link. */
export const redeemShareLink = (code: string) => callServer("collabRedeemLink", code)

// ---- versions ----

/** Null: the server keeps no history of this document. */
export async function listDocVersions(docId: string): Promise<readonly CollabVersion[] | null> {
  try {
    return (await callServer("collabVersions", docId)).versions
  } catch (error) {
    if (error instanceof Error && /not found|404/i.test(error.message)) return null
    throw error
  }
}

export const getDocVersion = (docId: string, versionId: string) => callServer("collabVersion", docId, versionId)

export const saveDocVersion = (docId: string, version: CollabVersionInput) =>
  callServer("collabSaveVersion", docId, version)
