import type { HostResult } from "../../../common/records/account.ts"
import type { CloudDocument } from "../../../common/records/cloudDocuments.ts"
import type { Slice } from "../slice.ts"

export interface CloudDocumentActions {
  loadCloudDocs: () => Promise<void>
  removeCloudDoc: (docId: string) => Promise<void>
  createCloudDocument: (title: string, format?: string, content?: string) => Promise<HostResult<{ id: string }>>
  ensureCloudDocChat: (docId: string, title: string) => string
  /** The Library document that mirrors it here. Fails with the reason. */
  ensureCloudMirror: (document: CloudDocument) => Promise<string>
  uploadLibraryDocToCloud: (docId: string) => Promise<HostResult>
  /** Answers how many documents and notes were written here. */
  pullCloudChanges: () => Promise<number>
}

export const cloudDocumentActions: Slice<CloudDocumentActions> = () => ({}) as CloudDocumentActions
