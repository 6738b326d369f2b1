import type { SavedFolder } from "../../common/records/settings.ts"
import { getBridge } from "../bridge.ts"
import type { WorkspaceState } from "./workspaceState.ts"

/** The folder that the user chose in the system's dialog, or null. */
export async function pickFolder(): Promise<string | null> {
  try {
    return (await getBridge()?.pickFolder?.()) ?? null
  } catch {
    return null
  }
}

/** A folder as it is stored wherever somebody writes one, be it from `root`. Throws for one that isn't there. */
export async function existingFolder(written: string, root = ""): Promise<string> {
  const findFolder = getBridge()?.findFolder
  const found = findFolder ? await findFolder(written.trim(), root) : written.trim()
  if (!found) throw new Error(`There is no folder "${written.trim()}". Name one that exists by its whole path.`)
  return found
}

/** Where the agent of a chat works: the chat's own folder, else its project's. "" when there is none. */
export function workingFolder({ chats, projects }: Pick<WorkspaceState, "chats" | "projects">, chatId: string): string {
  const chat = chats[chatId]
  return chat?.folder || projects.find(({ id }) => id === chat?.projectId)?.path || ""
}

/** "" for a path without any name, such as "/". */
export function lastPathPart(path: string): string {
  return path.split(/[\\/]/).findLast(Boolean) ?? ""
}

/** The entry to remember for a folder: the one it has, or a new one. Null for a blank path. */
export function savedFolder(
  folders: readonly SavedFolder[],
  path: string,
  label: string | undefined,
  { id, now }: { readonly id: string; readonly now: number },
): SavedFolder | null {
  const trimmed = path.trim()
  if (!trimmed) return null
  const known = folders.find((folder) => folder.path === trimmed)
  if (known) return { ...known, lastUsed: now }
  return { id, label: (label ?? lastPathPart(trimmed)).trim() || trimmed, path: trimmed, lastUsed: now }
}

export function withFolder(folders: readonly SavedFolder[], folder: SavedFolder): readonly SavedFolder[] {
  return folders.some(({ id }) => id === folder.id)
    ? folders.map((known) => (known.id === folder.id ? folder : known))
    : [...folders, folder]
}
