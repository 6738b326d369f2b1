import type { Person } from "../../common/records/account.ts"
import type { CloudDoc, DocumentShare, DocumentShares, ShareLink } from "../../common/records/cloudDocuments.ts"
import type { DocumentVersion, DocumentVersionInput, FullDocumentVersion } from "../../common/records/coediting.ts"
import { callServer, trackEvent } from "../account/callServer.ts"

/** The friends and teammates with whom the user may share, found by name or address. */
export async function listCollabPeople(search = ""): Promise<readonly Person[]> {
  const text = search.trim()
  const { people } = await callServer<{ people: readonly Person[] }>("collabPeople", ...(text ? [text] : []))
  return people
}

export const getCollabDoc = (docId: string) => callServer<CloudDoc>("collabGetDoc", docId)

export async function listSharedWithMe(): Promise<readonly CloudDoc[]> {
  return (await callServer<{ documents: readonly CloudDoc[] }>("collabSharedWithMe")).documents
}

export async function listMyCollabDocs(): Promise<readonly CloudDoc[]> {
  return (await callServer<{ documents: readonly CloudDoc[] }>("collabMyDocs")).documents
}

// ---- shares ----

export const listDocShares = (docId: string) => callServer<DocumentShares>("collabListShares", docId)

/** Also changes the role of somebody who has access. */
export async function addDocShare(
  docId: string,
  share: { readonly user_id?: string; readonly email?: string; readonly role: DocumentShare["role"] },
): Promise<DocumentShare> {
  const stored = await callServer<DocumentShare>("collabAddShare", docId, share)
  trackEvent("share_created", "person")
  return stored
}

export async function removeDocShare(docId: string, userId: string): Promise<void> {
  await callServer("collabRemoveShare", docId, userId)
}

/** `rotate` makes a new code, and the old one stops working. */
export async function setShareLink(docId: string, role: ShareLink["role"], rotate = false): Promise<ShareLink> {
  const link = await callServer<ShareLink>("collabSetShareLink", docId, role, rotate)
  trackEvent("share_created", role)
  return link
}

export async function disableShareLink(docId: string): Promise<void> {
  await callServer("collabDisableShareLink", docId)
}

/** Takes the code or the whole link. */
export const redeemShareLink = (code: string) => callServer<CloudDoc>("collabRedeemLink", code)

// ---- versions ----

/** Null: the server keeps no history of this document. */
export async function listDocVersions(docId: string): Promise<readonly DocumentVersion[] | null> {
  try {
    return (await callServer<{ versions: readonly DocumentVersion[] }>("collabVersions", docId)).versions
  } catch (error) {
    if (error instanceof Error && /not found|404/i.test(error.message)) return null
    throw error
  }
}

export const getDocVersion = (docId: string, versionId: string) =>
  callServer<FullDocumentVersion>("collabVersion", docId, versionId)

export const saveDocVersion = (docId: string, version: DocumentVersionInput) =>
  callServer<DocumentVersion>("collabSaveVersion", docId, version)
