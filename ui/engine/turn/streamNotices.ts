import { findModel } from "../../models/modelRows.ts"
import { withoutStandIn } from "../../models/standIns.ts"
import { useAppStore } from "../../state/store.ts"
import type { StreamNotice } from "../loop/streamModelRequest.ts"
import { warningLine } from "../text/warningLine.ts"
import type { Reply } from "./reply.ts"
import { rowBySlug } from "./turnModel.ts"

const RETRY_NOTICE_MS = 15_000

type RetryNotice = Extract<StreamNotice, { kind: "retry" }>

const warn = (text: string) => useAppStore.getState().pushToast({ kind: "warn", text })

let lastRetryNotice = Number.NEGATIVE_INFINITY

/** Says now and then that a model is waited for, however many requests do so. */
export function noticeRetry({ attempt, maxAttempts, reason, delayMs }: Omit<RetryNotice, "kind">): void {
  if (delayMs === 0 || Date.now() - lastRetryNotice < RETRY_NOTICE_MS) return
  lastRetryNotice = Date.now()
  const tries = `(${attempt}/${maxAttempts})…`
  if (reason === "HTTP 429") {
    const seconds = Math.ceil(delayMs / 1000)
    warn(`The model provider’s limit of requests is reached — going on in ${seconds} s ${tries}`)
  } else if (/^HTTP (?!523)/.test(reason)) warn(`The model provider has a problem — retrying ${tries}`)
  else warn(`Connection interrupted — retrying ${tries}`)
}

/** For requests whose text is not the answer: all that the user has to know is why it takes so long. */
export const waitReporter =
  (chatId = "") =>
  (notice: StreamNotice) => {
    if (notice.kind === "away") noteAway(chatId, notice.delayMs)
    // What has waited for minutes already goes on in silence.
    else if (notice.kind === "retry" && !wasAway(chatId)) noticeRetry(notice)
  }

/** After a pause the tries begin anew, and last no longer than this. */
const TRIES_MS = 3 * 60_000

const wasAway = (chatId: string): boolean => (useAppStore.getState().awaited[chatId] ?? 0) > Date.now() - TRIES_MS

function noteAway(chatId: string, delayMs: number): void {
  const until = Date.now() + delayMs
  useAppStore.setState(({ awaited }) => ({ awaited: { ...awaited, [chatId]: until } }))
}

/** Tells the user what happens to the model requests of one run. */
export function createNoticeReporter(chatId: string, reply: Reply, isStandIn: boolean): (notice: StreamNotice) => void {
  const reportWait = waitReporter(chatId)
  return (notice) => {
    switch (notice.kind) {
      case "retry":
      case "away":
        return reportWait(notice)
      case "left_out":
        return warn(notice.notice)
      case "tier":
        return warn(tierText(notice.tier, notice.fallback))
      case "fallback": {
        const state = useAppStore.getState()
        const to = findModel(notice.to, state) ?? rowBySlug(notice.to, state)
        reply.update((message) => ({ ...message, model: to?.id ?? notice.to }))
        // Nobody has chosen the one that is left, and it won't be taken again.
        if (isStandIn) return useAppStore.setState({ standIns: withoutStandIn(notice.from, state.standIns) })
        const from = (findModel(notice.from, state) ?? rowBySlug(notice.from, state))?.name ?? notice.from
        const name = to?.name ?? notice.to
        warn(`${from} is unavailable — continuing this reply with ${name}.`)
        reply.append(
          "text",
          warningLine(`${from} was unavailable (${notice.reason}) — the rest of this reply is from ${name}.`),
        )
      }
    }
  }
}

function tierText(tier: string, fallback: string | null): string {
  if (tier === "ultrafast") {
    const instead = fallback ? " — this ran on priority processing instead" : ""
    return `Your OpenAI account isn’t in the Ultrafast preview yet${instead}. Ask OpenAI for access and the switch starts using it.`
  }
  return `Your OpenAI account can’t use ${tier} processing${fallback ? ` — this ran on ${fallback} instead` : ""}.`
}
