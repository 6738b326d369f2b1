import type { Chat } from "../../common/records/chat.ts"
import type { ContentPart, ModelMessage } from "../../common/records/models.ts"
import type { ScriptTurn } from "../../server/scriptedModel.ts"
import { type App, START_PATIENCE_MS, store } from "../app.ts"

/** One chat of the running application, and what the model was sent for it. */
export class TestChat {
  readonly app: App
  readonly id: string
  #seen = 0

  constructor(app: App, id: string) {
    this.app = app
    this.id = id
  }

  /** In the test's folder, with a fixed model. */
  static async open(app: App, script: readonly ScriptTurn[], fields: Partial<Chat> = {}): Promise<TestChat> {
    await app.setModelScript(script)
    const chat = new TestChat(app, await app.page<string>(`${store}.createChat()`))
    await chat.change({ folder: app.work, model: "claude-sonnet-5", titleSetByUser: true, ...fields })
    chat.#seen = (await app.modelRequests()).length
    return chat
  }

  change(fields: Partial<Chat>): Promise<unknown> {
    const id = JSON.stringify(this.id)
    return this.app.page(
      `void __pmrStore.setState(({ chats }) => ({ chats: { ...chats, [${id}]: { ...chats[${id}], ...${JSON.stringify(fields)} } } }))`,
    )
  }

  /** Calls an action of the store. */
  act<T = unknown>(action: string, ...args: readonly unknown[]): Promise<T> {
    return this.app.page<T>(`${store}.${action}(...${JSON.stringify(args)})`)
  }

  async send(text: string): Promise<void> {
    await this.act("sendMessage", text, this.id)
  }

  /** Sends and waits for the end of the turn. */
  async ask(text: string): Promise<void> {
    await this.send(text)
    await this.settled()
  }

  /** A turn may have to start a browser of its own. */
  async settled(): Promise<void> {
    await this.app.waitUntil(`!${store}.streaming["${this.id}"]`, START_PATIENCE_MS)
  }

  /** Waits until the code is true of the chat, which it knows as `chat`. A call may have to start a browser. */
  until(code: string): Promise<unknown> {
    return this.app.waitUntil(`((chat) => ${code})(${store}.chats["${this.id}"])`, START_PATIENCE_MS)
  }

  record(): Promise<Chat> {
    return this.app.page<Chat>(`${store}.chats["${this.id}"]`)
  }

  /** The token of the card that waits for the user in the newest answer. */
  async waitingToken(): Promise<string | undefined> {
    const segments = (await this.record()).messages.at(-1)?.segments ?? []
    const tokens = segments.flatMap((segment) => {
      if (segment.kind === "approval") return [segment.token]
      return segment.kind === "tools" ? segment.steps.flatMap(({ approval }) => approval?.token ?? []) : []
    })
    return tokens.at(-1)
  }

  /** The transcript as a person reads it. */
  async transcript(): Promise<readonly string[]> {
    const { messages } = await this.record()
    return messages.flatMap(({ role, segments, streaming }) => [
      ...segments.map((segment) => {
        if (segment.kind === "text") return `${role}: ${segment.text.trim()}`
        if (segment.kind !== "tools") return `${role}: <${segment.kind}>`
        return `${role}: ${segment.steps.map(({ label, status }) => `[${label}: ${status}]`).join(" ")}`
      }),
      ...(streaming ? [`${role} is still writing`] : []),
    ])
  }

  /** What the model was sent since the last look: each request as its lines, without the system prompt. */
  async requests(): Promise<readonly (readonly string[])[]> {
    const all = await this.app.modelRequests()
    const fresh = all.slice(this.#seen)
    this.#seen = all.length
    return fresh.map(({ body }) => (body.messages as ModelMessage[]).filter(({ role }) => role !== "system").map(line))
  }
}

function line({ role, content, tool_calls = [] }: ModelMessage): string {
  const calls = tool_calls.map(({ function: { name, arguments: args } }) => `→ ${name}(${args})`)
  return `${role}: ${[textOf(content), ...calls].filter(Boolean).join(" ")}`
}

function textOf(content: ModelMessage["content"]): string {
  const shown = (part: ContentPart) => (part.type === "text" ? part.text : `<${part.type}>`)
  return typeof content === "string" ? content : (content ?? []).map(shown).join(" ")
}
