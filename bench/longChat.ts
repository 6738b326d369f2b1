import type { ScriptTurn } from "../server/scriptedModel.ts"
import type { App } from "../test/app.ts"

const script: readonly ScriptTurn[] = [{ repeat: true, steps: [{ text: "ok" }] }]

/** How long a chat of 1,000 messages with 200 tool results takes from the user's message to the model request. */
export async function longChatDelay(app: App, rounds: number): Promise<number> {
  await app.setModelScript(script)
  return app.page<number>(`(${measure})(${rounds})`)
}

/** Runs in the page. */
async function measure(rounds: number): Promise<number> {
  const { __pmrStore: store, pmr } = globalThis as unknown as {
    __pmrStore: typeof import("../ui/state/store.ts").useAppStore
    pmr: NonNullable<Window["pmr"]>
  }
  const paragraph = "An answer of **some** length, with [links](#a) and numbers. ".repeat(7)
  const messages = Array.from({ length: 1000 }, (_, index) => ({
    id: `long${index}`,
    role: index % 2 ? ("assistant" as const) : ("user" as const),
    segments: [{ kind: "text" as const, text: paragraph }],
    createdAt: index,
  }))
  const id = store.getState().createChat()
  store.setState(({ chats }) => ({
    chats: { ...chats, [id]: { ...chats[id]!, model: "claude-sonnet-5", titleSetByUser: true, messages } },
  }))
  for (let index = 1; index < 400; index += 2) {
    const call = { id: `c${index}`, type: "function" as const, function: { name: "read_file", arguments: "{}" } }
    await pmr.chatContext!.put!(id, `long${index}`, [
      { role: "assistant", content: "", tool_calls: [call] },
      { role: "tool", tool_call_id: call.id, content: "A line of a file.\n".repeat(80) },
      { role: "assistant", content: paragraph },
    ])
  }

  const { aiStream } = pmr
  let requested = 0
  Object.assign(pmr, {
    aiStream(...args: Parameters<NonNullable<typeof aiStream>>) {
      requested = performance.now()
      return aiStream!(...args)
    },
  })
  const times: number[] = []
  for (let round = 0; round <= rounds; round++) {
    const start = performance.now()
    store.getState().sendMessage("go", id)
    while (store.getState().streaming[id]) await new Promise((resolve) => setTimeout(resolve, 20))
    times.push(requested - start)
  }
  Object.assign(pmr, { aiStream })
  // The first round loads the engine, and the chat's tool results from disk.
  return times.slice(1).sort((a, b) => a - b)[Math.floor(rounds / 2)]!
}
