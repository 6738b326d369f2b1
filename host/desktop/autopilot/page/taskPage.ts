/**
 * Runs in the empty page of a task. All that the task may use is on `ctx`, and every call of it goes to the host, which
 * knows what the user has approved. The page itself reaches nothing.
 */
import type { TaskMessage, TaskPage } from "./messages.ts"

const policy = document.createElement("meta")
policy.httpEquiv = "Content-Security-Policy"
policy.content = "default-src 'none'"
document.head.append(policy)

const messages: TaskMessage[] = []
const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
let take: ((message: TaskMessage) => void) | null = null
let lastCall = 0

function tell(message: TaskMessage): void {
  if (!take) return void messages.push(message)
  take(message)
  take = null
}

const member =
  (name: string) =>
  (...args: readonly unknown[]) =>
    new Promise((resolve, reject) => {
      const id = ++lastCall
      calls.set(id, { resolve, reject })
      // Only what can be written down leaves the page.
      tell({ kind: "call", id, member: name, args: JSON.parse(JSON.stringify(args)) })
    })

const say = (name: string) => {
  const call = member(name)
  return (...args: readonly unknown[]) => void call(...args).catch(() => {})
}

const openPage = member("browser.open")
const ctx = {
  files: {
    list: member("files.list"),
    readText: member("files.readText"),
    writeText: member("files.writeText"),
    copy: member("files.copy"),
    move: member("files.move"),
  },
  browser: {
    async open(url: unknown) {
      const opened = (await openPage(url)) as object
      return { ...opened, read: member("browser.read"), act: member("browser.act") }
    },
  },
  apps: { call: member("apps.call") },
  store: { get: member("store.get"), set: member("store.set") },
  ai: member("ai"),
  confirm: member("confirm"),
  notify: say("notify"),
  log: say("log"),
}

const page: TaskPage = {
  start(run, event) {
    run(ctx, event).then(
      () => tell({ kind: "end" }),
      (error) => tell({ kind: "end", error: String(error?.message ?? error ?? "") || "it failed without saying why" }),
    )
  },
  next() {
    const message = messages.shift()
    return message
      ? Promise.resolve(message)
      : new Promise((resolve) => {
          take = resolve
        })
  },
  answer(id, ok, value) {
    const call = calls.get(id)
    calls.delete(id)
    if (ok) call?.resolve(value)
    else call?.reject(new Error(String(value)))
  },
}
Object.defineProperty(globalThis, "pmrTask", { value: page })
