import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"

const CHATS = 1000
const MESSAGES = 60

/** Saves a workspace of 1,000 chats of 60 messages, in ten projects. */
export function writeManyChats(userData: string): void {
  const folder = join(userData, "appstate/chats")
  mkdirSync(folder, { recursive: true })
  const chats = Array.from({ length: CHATS }, (_, index) => ({
    id: `chat${index}`,
    projectId: `p${index % 10}`,
    title: `Chat ${index}`,
    model: "auto",
    messages: Array.from({ length: MESSAGES }, (_, message) => ({
      id: `chat${index}m${message}`,
      role: message % 2 ? "assistant" : "user",
      createdAt: 1,
      segments: [{ kind: "text", text: "A few words. ".repeat(20) }],
    })),
    artifacts: [],
    createdAt: 1,
    updatedAt: 1,
  }))
  for (const chat of chats) writeFileSync(join(folder, `${chat.id}.json`), JSON.stringify(chat))
  const projects = Array.from({ length: 10 }, (_, index) => {
    const chatIds = chats.filter(({ projectId }) => projectId === `p${index}`).map(({ id }) => id)
    return { id: `p${index}`, name: `Project ${index}`, path: "", groups: [], chatIds }
  })
  const meta = { projects, activeProjectId: "p0", activeChatId: "chat0", chatOrder: chats.map(({ id }) => id) }
  writeFileSync(join(userData, "appstate/meta.json"), JSON.stringify(meta))
}
