/**
 * The agent's own browser: a hidden page for each chat, which the agent opens, drives, reads and looks at (browser.ts).
 * The pages reach public sites and this computer's own servers, and hold no way into the application.
 */
import { messageOf } from "../../common/failure.ts"
import { type JsonRecord, recordOf } from "../../common/json.ts"
import { createStops } from "../bridge/stops.ts"
import type { Host } from "../host.ts"
import { type AgentPages, createAgentPages } from "./agentPages.ts"
import { nameControls, openUrl, readPage, runActions } from "./browser.ts"

type Answer = { readonly ok: boolean; readonly error?: string; readonly [field: string]: unknown }
type Operation = (pages: AgentPages, id: string, options: JsonRecord, stop: AbortSignal) => Promise<Answer>

export function register(host: Host): void {
  const pages = createAgentPages(host.shell.hidden)
  const stops = createStops()

  /** The model reads every failure as an answer. */
  const answering = (operation: Operation) => async (caller: unknown, options: unknown) => {
    const id = callerId(caller)
    try {
      return await stops.during(id, (stop) => pages.inTurn(id, () => operation(pages, id, recordOf(options), stop)))
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
  }
  host.handle("browser.open", answering(openUrl))
  host.handle("browser.act", answering(runActions))
  host.handle("browser.read", answering(readPage))
  host.handle("browser.resolve", answering(nameControls))
  host.handle("browser.close", async (caller) => ({ ok: true, closed: pages.close(callerId(caller)) }))
  host.listen("browser.stop", (caller) => stops.stop(callerId(caller)))
  host.onQuit(pages.destroyAllSessions)
}

/** Callers without a proper id share one page. */
function callerId(id: unknown): string {
  return typeof id === "string" && /^[\w.:-]{1,80}$/.test(id) ? id : "default"
}
