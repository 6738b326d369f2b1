import { setTimeout as wait } from "node:timers/promises"
import type { ScriptStep } from "../server/scriptedModel.ts"
import { type App, settled, startApp, store } from "../test/app.ts"
import { writeWorkspace } from "./savedWorkspace.ts"

const MESSAGES = 2000
const PICTURES = 100
const STREAM_SECONDS = 12
const ROUNDS = 5
/** After an answer the chat is saved and goes to the account's server. */
const AFTERMATH_MS = 5_000

/** For how long the page stands still at once, in milliseconds, in a chat of 8 MB. One of each for every round. */
export interface BigChatPauses {
  readonly message: readonly number[]
  readonly stream: readonly number[]
}

export async function bigChatPauses(): Promise<BigChatPauses> {
  const pieces: ScriptStep[] = Array.from({ length: STREAM_SECONDS * 10 }, () => [
    { text: "A few more words – ", pieces: 1 },
    { waitMs: 100 },
  ]).flat()
  const app = await startApp({
    prepare: writeBigChat,
    script: [
      { when: { user: "Write" }, repeat: true, steps: pieces },
      { when: {}, repeat: true, steps: [{ text: "Fine." }] },
    ],
  })
  try {
    await app.signUp()
    await app.page(`${store}.selectChat("big")`)
    // The first sync sends all of it.
    await wait(2 * AFTERMATH_MS)
    const pauses: Record<keyof BigChatPauses, number[]> = { message: [], stream: [] }
    for (let round = 0; round < ROUNDS; round++) {
      pauses.message.push(await longestPause(app, "Hello"))
      pauses.stream.push(await longestPause(app, "Write"))
    }
    return pauses
  } finally {
    await app.close()
  }
}

async function longestPause(app: App, text: string): Promise<number> {
  await app.page(`{
    window.pauses = []
    window.observer?.disconnect()
    window.observer = new PerformanceObserver((list) => pauses.push(...list.getEntries().map(({ duration }) => duration)))
    observer.observe({ type: "longtask" })
    ${store}.sendMessage("${text}", "big")
  }`)
  await app.waitUntil(settled)
  return app.page(`new Promise((resolve) => setTimeout(() => resolve(Math.max(0, ...pauses)), ${AFTERMATH_MS}))`)
}

/** As the chat of an agent that has worked for weeks. */
function writeBigChat(userData: string): void {
  const step = (index: number) => ({
    id: `s${index}`,
    name: "read_file",
    label: "Read a file",
    status: "done",
    output: "A line of a file – with a dash.\n".repeat(60),
  })
  const messages = Array.from({ length: MESSAGES }, (_, index) => ({
    id: `m${index}`,
    role: index % 2 ? "assistant" : "user",
    createdAt: index,
    segments: [
      { kind: "text", text: "An answer of some length. ".repeat(40) },
      ...(index % 2 ? [{ kind: "tools", title: "Looked", steps: [step(index), step(-index)] }] : []),
    ],
    ...(index % (MESSAGES / PICTURES) === 0 && {
      attachments: [
        {
          id: `f${index}`,
          name: "a.jpg",
          kind: "image",
          bytes: 9,
          dataUrl: `data:image/jpeg;base64,${"A".repeat(18_000)}`,
        },
      ],
    }),
  }))
  writeWorkspace(userData, [{ id: "big", model: "claude-sonnet-5", messages } as { readonly id: string }])
}
