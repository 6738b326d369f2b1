import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"

/** Saves these chats as the workspace of the next start, all in one project. The first one is open. */
export function writeWorkspace(userData: string, chats: readonly { readonly id: string }[]): void {
  const folder = join(userData, "appstate/chats")
  mkdirSync(folder, { recursive: true })
  for (const chat of chats) {
    const fields = { projectId: "p", title: chat.id, titleSetByUser: true, artifacts: [], createdAt: 1, updatedAt: 1 }
    writeFileSync(join(folder, `${chat.id}.json`), JSON.stringify({ ...fields, ...chat }))
  }
  const chatOrder = chats.map(({ id }) => id)
  const projects = [{ id: "p", name: "Project", path: "", groups: [], chatIds: chatOrder }]
  const meta = { projects, activeProjectId: "p", activeChatId: chatOrder[0], chatOrder }
  writeFileSync(join(userData, "appstate/meta.json"), JSON.stringify(meta))
}
