import type { Slice } from "../slice.ts"

export interface LibraryActions {
  loadLibrary: () => Promise<void>
  deleteLibraryDoc: (docId: string) => Promise<void>
  /** The host asks for files. Answers how many were imported. */
  importLibraryDocs: () => Promise<number>
  exportLibraryDoc: (docId: string) => Promise<boolean>
  /** The chat docked beside the document. */
  ensureLibraryChat: (docId: string) => Promise<string>
  loadTemplates: () => Promise<void>
  addTemplates: () => Promise<void>
  deleteTemplate: (templateId: string) => Promise<void>
}

export const libraryActions: Slice<LibraryActions> = () => ({}) as LibraryActions
