import type { CollabPerson } from "../records/account.ts"
import type {
  CloudChanges,
  CollabDocument,
  CollabDocuments,
  DocShareList,
  DocumentShare,
  OwnCollabDocuments,
  ShareLink,
} from "../records/cloudDocuments.ts"
import type {
  CollabInitReply,
  CollabState,
  CollabSyncReply,
  CollabVersion,
  FullCollabVersion,
} from "../records/coediting.ts"
import { chatsSync } from "./chatsSync.ts"
import { get, path, post, query, remove } from "./request.ts"

/** Chats, and the documents that are kept on the server, shared and edited together. */
export const documents = {
  chatsSync,

  listCloudDocs: (kind?: string) => get<CollabDocuments>(`/v1/cloud/documents${query({ kind })}`),
  getCloudDoc: (id: string) => get<CollabDocument>(path`/v1/cloud/documents/${id}`),
  upsertCloudDoc: (body?: object) => post<CollabDocument>("/v1/cloud/documents", body ?? {}),
  deleteCloudDoc: (id: string) => remove(path`/v1/cloud/documents/${id}`),
  cloudChanges: (since?: string) => get<CloudChanges>(`/v1/cloud/changes${query({ since })}`),

  collabPeople: (q?: string) => get<{ readonly people: readonly CollabPerson[] }>(`/v1/collab/people${query({ q })}`),
  collabGetDoc: (id: string) => get<CollabDocument>(path`/v1/collab/documents/${id}`),
  collabMyDocs: () => get<OwnCollabDocuments>("/v1/collab/my-documents"),
  collabSharedWithMe: () => get<CollabDocuments>("/v1/collab/shared-with-me"),
  collabChats: () => get<CollabDocuments>("/v1/collab/chats"),
  collabListShares: (id: string) => get<DocShareList>(path`/v1/collab/documents/${id}/shares`),
  collabAddShare: (id: string, body?: object) =>
    post<DocumentShare>(path`/v1/collab/documents/${id}/shares`, body ?? {}),
  collabRemoveShare: (id: string, userId: string) => remove(path`/v1/collab/documents/${id}/shares/${userId}`),
  collabSetShareLink: (id: string, role?: string, rotate?: boolean) =>
    post<ShareLink>(path`/v1/collab/documents/${id}/share-link`, { role: role || "viewer", rotate: Boolean(rotate) }),
  collabDisableShareLink: (id: string) => remove(path`/v1/collab/documents/${id}/share-link`),
  collabRedeemLink: (code: string) => post<CollabDocument>("/v1/collab/documents/redeem", { code }),
  collabInit: (id: string, body?: object) =>
    post<CollabInitReply>(path`/v1/collab/documents/${id}/collab/init`, body ?? {}),
  collabState: (id: string) => get<CollabState>(path`/v1/collab/documents/${id}/collab/state`),
  collabSync: (id: string, body?: object) =>
    post<CollabSyncReply>(path`/v1/collab/documents/${id}/collab/sync`, body ?? {}),
  collabVersions: (id: string) =>
    get<{ readonly versions: readonly CollabVersion[] }>(path`/v1/collab/documents/${id}/versions`),
  collabVersion: (id: string, versionId: string) =>
    get<FullCollabVersion>(path`/v1/collab/documents/${id}/versions/${versionId}`),
  collabSaveVersion: (id: string, body?: object) =>
    post<CollabVersion>(path`/v1/collab/documents/${id}/versions`, body ?? {}),
}
