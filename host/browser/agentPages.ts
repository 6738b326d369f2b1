import type { HiddenPage, HiddenPages } from "../shell/shell.ts"
import { withTimeLimit } from "../timeLimit.ts"
import { isAllowedUrlSync } from "./navigationPolicy.ts"

const PARTITION = "pmr-agent-browser"
const MAX_SESSIONS = 3
const IDLE_MS = 300_000
const ANSWER_LIMIT_MS = 2000

/** The page of one chat. It stays as the agent has left it until the next call. */
export interface AgentBrowserSession {
  readonly id: string
  readonly page: HiddenPage
  /** As the page last reported them. */
  url: string
  title: string
  /** Of the viewport. */
  width: number
  height: number
}

interface Entry extends AgentBrowserSession {
  idle: NodeJS.Timeout | undefined
}

export interface AgentPages {
  /** The calls for one page take turns: two that load different addresses would each get the other's picture. */
  inTurn<Answer>(id: string, operation: () => Promise<Answer>): Promise<Answer>
  find(id: string): AgentBrowserSession | undefined
  /** Makes room for a new page by closing the one that was opened first. A new page keeps its `mayNavigate`. */
  ensureSession(
    id: string,
    width: number,
    height: number,
    mayNavigate?: (url: string) => boolean,
  ): Promise<AgentBrowserSession>
  /** False: there was none. */
  close(id: string): boolean
  destroyAllSessions(): void
}

/**
 * All pages share one storage in memory, which ends with the application and knows nothing of the user's sign-ins.
 * `separate`: each has its own, since what one of them signs in to is not for the others.
 */
export function createAgentPages(hidden: HiddenPages, { separate = false } = {}): AgentPages {
  const sessions = new Map<string, Entry>()
  const turns = new Map<string, Promise<unknown>>()

  function find(id: string): Entry | undefined {
    const found = sessions.get(id)
    if (!found?.page.destroyed) return found
    close(id)
    return undefined
  }

  function close(id: string): boolean {
    const found = sessions.get(id)
    if (!found) return false
    sessions.delete(id)
    clearTimeout(found.idle)
    void found.page.destroy().catch(() => {}) // it may have gone by itself
    return true
  }

  async function createWindow(
    id: string,
    width: number,
    height: number,
    mayNavigate?: (url: string) => boolean,
  ): Promise<Entry> {
    const partition = hidden.partition(separate ? `${PARTITION} ${id}` : PARTITION, isAllowedUrlSync)
    const page = await hidden.open({ kind: "web", partition, width, height, background: "#ffffff", mayNavigate })
    const entry: Entry = { id, page, url: "", title: "", width, height, idle: undefined }
    sessions.set(id, entry)
    while (sessions.size > MAX_SESSIONS) close([...sessions.keys()][0]!)
    page.onClosed(() => {
      if (sessions.get(id) === entry) close(id)
    })
    return entry
  }

  /** A page that is caught in a loop takes no new size, and would not show another address either. */
  async function resize(entry: Entry, width: number, height: number): Promise<boolean> {
    try {
      await withTimeLimit(entry.page.evaluate("0", { timeoutMs: ANSWER_LIMIT_MS }), ANSWER_LIMIT_MS, "stuck")
      await withTimeLimit(entry.page.setContentSize(width, height), ANSWER_LIMIT_MS, "stuck")
      Object.assign(entry, { width, height })
      return true
    } catch {
      return false
    }
  }

  return {
    find,
    close,
    async ensureSession(id, width, height, mayNavigate) {
      const found = find(id)
      if (found && (await resize(found, width, height))) return found
      close(id)
      return createWindow(id, width, height, mayNavigate)
    },
    async inTurn(id, operation) {
      const before = turns.get(id)
      const run = async () => {
        await before
        clearTimeout(sessions.get(id)?.idle)
        return operation()
      }
      const answer = run()
      // Only idle time counts: a call may take longer than that.
      const ended = answer
        .catch(() => {})
        .then(() => {
          if (turns.get(id) !== ended) return
          turns.delete(id)
          const session = sessions.get(id)
          if (session) session.idle = setTimeout(() => close(id), IDLE_MS).unref()
        })
      turns.set(id, ended)
      return answer
    },
    destroyAllSessions() {
      for (const id of [...sessions.keys()]) close(id)
    },
  }
}
