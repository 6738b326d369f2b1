import { startApp } from "../test/app.ts"
import { writeManyChats } from "./manyChats.ts"
import { type SidebarFrames, sidebarFrames } from "./sidebarFrames.ts"

const ROUNDS = 31

/** What one change costs the page, in milliseconds: the median, with all that is in view drawn anew. */
export interface WorkspaceTimes {
  readonly create: number
  readonly select: number
  readonly move: number
  readonly word: number
  readonly frames: SidebarFrames
}

/** Fills a workspace with 1,000 chats of 60 messages and changes it in front of the sidebar. */
export async function workspaceTimes(): Promise<WorkspaceTimes> {
  const app = await startApp({ prepare: writeManyChats })
  try {
    await app.signUp()
    await app.waitFor("Chat 0")
    const frames = await sidebarFrames(app)
    const times = await app.page<Omit<WorkspaceTimes, "frames">>(`(async () => {
      const store = __pmrStore
      const act = store.getState()
      const ids = Object.keys(act.chats)
      const median = async (change) => {
        const times = []
        for (let round = 0; round < ${ROUNDS}; round++) {
          await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
          const start = performance.now()
          change(round)
          // React draws in a microtask after a change of the store.
          await Promise.resolve()
          times.push(performance.now() - start)
        }
        return times.sort((a, b) => a - b)[${ROUNDS >> 1}]
      }
      const speak = (round) => store.setState(({ chats }) => {
        const chat = chats[ids[0]]
        const last = { ...chat.messages.at(-1), segments: [{ kind: "text", text: "word ".repeat(round) }] }
        return { chats: { ...chats, [chat.id]: { ...chat, messages: chat.messages.with(-1, last) } } }
      })
      return {
        word: await median(speak),
        select: await median((round) => act.selectChat(ids[round])),
        move: await median((round) => act.moveChatTo(ids[round], { projectId: "p" + (round % 10) })),
        create: await median(() => act.createChat()),
      }
    })()`)
    return { ...times, frames }
  } finally {
    await app.close()
  }
}
