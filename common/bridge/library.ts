import type { LibraryEntry, LibrarySaveMeta, LibraryVersion } from "../records/library.ts"
import { request, subscription } from "./kinds.ts"

export const library = {
  library: {
    list: request<() => readonly LibraryEntry[]>(),
    read: request<(id: string) => string | null>(),
    delete: request<(id: string) => boolean>(),
    save: request<(meta: LibrarySaveMeta, content: string) => LibraryEntry | null>(),
    import: request<() => { readonly ok: boolean; readonly imported: number; readonly ids?: readonly string[] }>(),
    export:
      request<
        (id: string) => {
          readonly ok: boolean
          readonly path?: string
          readonly canceled?: boolean
          readonly error?: string
        }
      >(),
    openExternal: request<(id: string) => boolean>(),
    path: request<() => string>(),
    versions: request<(id: string) => readonly LibraryVersion[]>(),
    restoreVersion: request<(id: string, file: string) => { readonly ok: boolean; readonly error?: string }>(),
    thumb: request<(options: Readonly<Record<string, unknown>>) => unknown>(),
  },
  onLibraryChanged: subscription(),
}
