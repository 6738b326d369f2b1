import { nanoid } from "nanoid"
import type { SavedFolder } from "../../../common/records/settings.ts"
import { changeChat } from "../changes.ts"
import { pickFolder, savedFolder, withFolder } from "../folders.ts"
import { isWorkspace } from "../placement.ts"
import type { Slice } from "../slice.ts"

export interface FolderActions {
  /** Null for a blank path. */
  rememberFolder: (path: string, label?: string) => SavedFolder | null
  removeSavedFolder: (folderId: string) => void
  /** An empty chat id means the active chat. */
  setChatFolder: (chatId: string | undefined, path: string) => void
  /** What the user chooses in the message box. A project of theirs without a folder takes it, for its other chats too. */
  chooseFolder: (chatId: string, path: string) => void
  pickChatFolder: (chatId?: string) => Promise<void>
}

export const folderActions: Slice<FolderActions> = (set, get) => ({
  rememberFolder(path, label) {
    const folder = savedFolder(get().settings.savedFolders, path, label, { id: nanoid(8), now: Date.now() })
    if (!folder) return null
    set(({ settings }) => ({ settings: { ...settings, savedFolders: withFolder(settings.savedFolders, folder) } }))
    void get().saveLayout()
    return folder
  },

  removeSavedFolder: (folderId) =>
    get().patchSettings({ savedFolders: get().settings.savedFolders.filter(({ id }) => id !== folderId) }),

  setChatFolder(chatId, path) {
    const id = chatId || get().activeChatId
    const folder = path.trim()
    if (!folder || !get().chats[id]) return
    set((state) => changeChat(state, id, { folder }))
    get().rememberFolder(folder)
  },

  chooseFolder(chatId, path) {
    const project = get().projects.find(({ id }) => id === get().chats[chatId]?.projectId)
    get().setChatFolder(chatId, path)
    if (project && !project.path && !isWorkspace(project)) get().setProjectPath(project.id, path.trim())
  },

  async pickChatFolder(chatId) {
    const id = chatId || get().activeChatId
    if (!get().chats[id]) return
    const folder = await pickFolder()
    if (folder) get().chooseFolder(id, folder)
  },
})
