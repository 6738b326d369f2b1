import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { ScriptStep } from "../server/scriptedModel.ts"
import { type App, startApp } from "../test/app.ts"

const MESSAGES = 1000
const KEYS = 120
const OPENINGS = 15
const WORDS_PER_SECOND = 300
const STREAM_SECONDS = 10
const PIECE_MS = 40

/** What a chat of 1,000 messages with code and tables costs, in milliseconds. */
export interface TranscriptTimes {
  /** From choosing the chat to its last screen: the median. */
  readonly open: number
  /** From a key in the message box to the page laid out anew: 95 of 100. */
  readonly key: number
  /** The longest frame of an answer that streams 300 words a second. */
  readonly longestFrame: number
  /** With 3,000 lines in the message box: taking them back from the queue, and picking a mention behind them. */
  readonly takeBack: number
  readonly mention: number
}

export async function transcriptTimes(): Promise<TranscriptTimes> {
  const app = await startApp({
    prepare: writeChats,
    script: [
      { when: { user: "Write" }, steps: longAnswer() },
      { when: {}, repeat: true, steps: [{ text: "Title" }] },
    ],
  })
  try {
    await app.signUp()
    await app.waitFor("textarea")
    const open = await openingTime(app)
    const key = await keyTime(app)
    return { open, key, longestFrame: await longestFrame(app), ...(await longDraftTimes(app)) }
  } finally {
    await app.close()
  }
}

function openingTime(app: App): Promise<number> {
  return app.page<number>(`(async () => {
    const { selectChat } = __pmrStore.getState()
    const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    const times = []
    for (let round = 0; round < ${OPENINGS}; round++) {
      selectChat("short")
      await painted()
      await painted()
      const start = performance.now()
      selectChat("long")
      await painted()
      if (!document.querySelector('[data-message="m${MESSAGES - 1}"]')) throw new Error("The last message is missing.")
      times.push(performance.now() - start)
    }
    return times.sort((a, b) => a - b)[${OPENINGS >> 1}]
  })()`)
}

async function keyTime(app: App): Promise<number> {
  await app.click(".composer textarea")
  await app.page(`(() => {
    const times = (window.keyTimes = [])
    let start = 0
    window.addEventListener("keydown", () => { start = performance.now() }, true)
    window.addEventListener("input", () => queueMicrotask(() => queueMicrotask(() => {
      document.body.offsetHeight
      times.push(performance.now() - start)
    })))
  })()`)
  await app.type("a few words ".repeat(KEYS / 12))
  return app.page<number>(`window.keyTimes.sort((a, b) => a - b)[${Math.floor(KEYS * 0.95)}]`)
}

async function longestFrame(app: App): Promise<number> {
  await app.page(`__pmrStore.getState().setChatModel("long", "claude-sonnet-5")`)
  await app.page(`__pmrStore.getState().sendMessage("Write", "long")`)
  return app.page<number>(`(async () => {
    const frame = () => new Promise(requestAnimationFrame)
    const isAnswering = () => __pmrStore.getState().streaming.long
    const words = () => __pmrStore.getState().chats.long.messages.at(-1).segments.reduce((sum, { text = "" }) => sum + text.length, 0)
    while (words() === 0) await frame()
    let longest = 0
    let last = await frame()
    while (isAnswering()) {
      const now = await frame()
      longest = Math.max(longest, now - last)
      last = now
    }
    if (words() < 10000) throw new Error("The answer is too short.")
    return longest
  })()`)
}

async function longDraftTimes(app: App): Promise<Pick<TranscriptTimes, "takeBack" | "mention">> {
  const timed = (code: string) =>
    app.page<number>(`(async () => {
      const start = performance.now()
      ${code}
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
      return performance.now() - start
    })()`)
  await app.page(`__pmrStore.getState().queueMessage("long", "A line of a log.\\n".repeat(3000))`)
  await app.waitFor("Take back")
  const takeBack = await timed(`document.querySelector("[title='Take back']").click()`)
  await app.type(" @gma")
  await app.waitFor(".typed-menu [role=option]")
  return { takeBack, mention: await timed(`document.querySelector(".typed-menu [role=option]").click()`) }
}

const section = (index: number) => `## Part ${index}

The importer takes the **first dot** for the decimal point, reads \`1.204\`, and the row then fails the balance check.

- The separators follow the country of the account, never a guess.
- An amount that could mean two things is refused and reported.

\`\`\`ts
export function parseAmount${index}(text: string, country: Country): Cents | null {
  const { group, decimal } = separators[country]
  // two decimals or none: "1.204" is a count, not an amount
  return /^-?\\d+(\\.\\d{2})?$/.test(text) ? toCents(text.replaceAll(group, "")) : null
}
\`\`\`

| File | Rows | Before | Total |
|---|--:|--:|--:|
${Array.from({ length: 12 }, (_, row) => `| export-${index}-${row}.csv | ${row * 31} | ${row * 30} | ${row}9,530.18 |`).join("\n")}

`

/** Arrives at an even pace, as from a fast model. */
function longAnswer(): readonly ScriptStep[] {
  const words = Array.from({ length: 100 }, (_, index) => section(index))
    .join("")
    .split(/(?<=\s)(?=\S)/)
  const size = (WORDS_PER_SECOND * PIECE_MS) / 1000
  const steps: ScriptStep[] = []
  for (let at = 0; at < WORDS_PER_SECOND * STREAM_SECONDS; at += size) {
    steps.push({ text: words.slice(at, at + size).join(""), pieces: 1 }, { waitMs: PIECE_MS })
  }
  return steps
}

function writeChats(userData: string): void {
  const folder = join(userData, "appstate/chats")
  mkdirSync(folder, { recursive: true })
  const chat = (id: string, length: number) => ({
    id,
    projectId: "p",
    title: id,
    model: "auto",
    titleSetByUser: true,
    messages: Array.from({ length }, (_, index) => ({
      id: id === "long" ? `m${index}` : `s${index}`,
      role: index % 2 ? "assistant" : "user",
      createdAt: 1,
      segments: [{ kind: "text", text: index % 2 ? section(index) : "And then?" }],
    })),
    artifacts: [],
    createdAt: 1,
    updatedAt: 1,
  })
  for (const record of [chat("short", 2), chat("long", MESSAGES)]) {
    writeFileSync(join(folder, `${record.id}.json`), JSON.stringify(record))
  }
  const chatOrder = ["short", "long"]
  const projects = [{ id: "p", name: "Project", path: "", groups: [], chatIds: chatOrder }]
  const meta = { projects, activeProjectId: "p", activeChatId: "short", chatOrder }
  writeFileSync(join(userData, "appstate/meta.json"), JSON.stringify(meta))
}
