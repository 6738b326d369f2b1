import type { SavedFolder } from "../../../common/records/settings.ts"
import type { Slice } from "../slice.ts"

export interface FolderActions {
  /** Null for a blank path. */
  rememberFolder: (path: string, label?: string) => SavedFolder | null
  removeSavedFolder: (folderId: string) => void
  /** An empty chat id means the active chat. */
  setChatFolder: (chatId: string | undefined, path: string) => void
  pickChatFolder: (chatId?: string) => Promise<void>
}

export const folderActions: Slice<FolderActions> = () => ({}) as FolderActions
