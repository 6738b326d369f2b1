import { nanoid } from "nanoid"
import { messageOf } from "../../../common/failure.ts"
import { parseJson } from "../../../common/json.ts"
import type { Chat, MessageSegment } from "../../../common/records/chat.ts"
import { shownOutput } from "../../../common/tools/shownOutput.ts"
import { runWorkflowLocally } from "../../automation/workflows/runWorkflow.ts"
import { extractRunWorkflowFence, workflowResultBlock } from "../../automation/workflows/workflowFence.ts"
import { invokeMainTool } from "../../engine/corpus/readPages.ts"
import {
  extractIngestFence,
  findIngestFenceError,
  ingestProtocolError,
  ingestResultBlock,
  stripIngestFences,
} from "../../engine/fences/ingestFence.ts"
import { extractAskChatFence, linkedChatAnswerBlock } from "../../engine/fences/linkedChats.ts"
import {
  extractPlanFence,
  FENCE_ROUND_LIMIT,
  planFenceError,
  planProtocolError,
  stripPlanFences,
} from "../../engine/fences/planFence.ts"
import { findSavedWorkflow, savedWorkflowList } from "../../engine/prompt/savedWorkflows.ts"
import { resolveLinkedChat } from "../../engine/tools/askLinkedChat.ts"
import { toolMetaOf } from "../../engine/turn/chatMemory.ts"
import { gateWithoutCards } from "../../engine/turn/chatReads.ts"
import { consultLinkedChat } from "../../engine/turn/consultLinkedChat.ts"
import { runPlanApproval } from "../../engine/turn/planApproval.ts"
import type { Reply } from "../../engine/turn/reply.ts"
import { createToolRows, withStep, withStepFields } from "../../engine/turn/toolRows.ts"
import { workingFolder } from "../../state/folders.ts"
import { linkedChatsApart } from "../../state/links.ts"
import { useAppStore } from "../../state/store.ts"
import type { Turn } from "../../state/turnDrivers.ts"

/** What the agent is told next, and how many of such answers it has had in this turn, by their kind. */
export interface FollowUp {
  readonly text: string
  /** Results of workflows, and answers of other chats. */
  readonly links: number
  readonly protocol: number
}

const LINK_LIMIT = 3

type Segments = readonly MessageSegment[]
/** Answers what the agent is told, "" when there is nothing to say, and null when it has not asked for this. */
type Request = (turn: Turn, reply: Reply) => Promise<string> | string | null

/** In this order: only one request of a reply is answered at a time. */
const linkRequests: readonly Request[] = [runWorkflow, askChat]
const protocolRequests: readonly Request[] = [ingest, approvePlan, explainMistake]

/**
 * Does what the agent has asked for in a fenced block, since it can't call the application's tools. A block that is over
 * the limit stays in the text.
 */
export async function followUpOf(turn: Turn, reply: Reply, { links, protocol }: FollowUp): Promise<FollowUp | null> {
  const answer = async (requests: readonly Request[]) => {
    for (const request of requests) {
      const text = request(turn, reply)
      if (text !== null) return text
    }
    return null
  }
  const link = links < LINK_LIMIT ? await answer(linkRequests) : null
  if (link !== null) return told(turn, { text: link, links: links + 1, protocol })
  const text = protocol < FENCE_ROUND_LIMIT ? await answer(protocolRequests) : null
  return told(turn, { text: text ?? "", links, protocol: protocol + 1 })
}

const told = (turn: Turn, followUp: FollowUp) => (followUp.text && !turn.isStopped() ? followUp : null)

/** Takes the block out of the reply; the request in it, or null. */
function take<T>(reply: Reply, extract: (segments: Segments) => { segments: MessageSegment[]; request: T | null }) {
  const { segments, request } = extract(reply.segments())
  if (request) reply.changeSegments(() => segments)
  return request
}

/** Shows the work as a row of the reply. */
function openRow(reply: Reply, name: string, label: string) {
  const id = `${name}_${nanoid(6)}`
  reply.changeSegments((segments) => withStep(segments, [], { id, name, label, status: "running" }))
  return (ok: boolean, output: string) =>
    reply.changeSegments((segments) =>
      withStepFields(segments, id, { status: ok ? "done" : "error", output: shownOutput(output) }),
    )
}

// ---- workflows ----

function runWorkflow(turn: Turn, reply: Reply): Promise<string> | null {
  const { workflows } = useAppStore.getState()
  const runnable = savedWorkflowList(workflows)
  const request = runnable.length > 0 ? take(reply, extractRunWorkflowFence) : null
  return request && carryOut(request)

  async function carryOut({ workflow: wanted, input }: { readonly workflow: string; readonly input: string }) {
    const workflow = findSavedWorkflow(workflows, wanted)
    const close = openRow(reply, "run_workflow", `Workflow · ${workflow?.name ?? wanted}`)
    if (!workflow) {
      const names = runnable.map(({ name }) => name).join(", ")
      const error = `No saved workflow matches "${wanted}". Saved: ${names}`
      close(false, error)
      return workflowResultBlock(wanted, { ok: false, output: "", error })
    }
    const folder = workingFolder(useAppStore.getState(), turn.chatId)
    const rows = createToolRows(reply)
    const chat = chatOf(turn.chatId)
    const result = await runWorkflowLocally(workflow, input, {
      folder,
      ...(chat && { meta: toolMetaOf(chat, useAppStore.getState()) }),
      callbacks: { onToolBegin: rows.onToolBegin, onToolEnd: rows.onToolEnd, registerCancel: turn.setCancel },
      isAborted: turn.isStopped,
      gateTool: gateWithoutCards(turn, folder),
    })
    close(result.ok, result.output || result.error || "")
    return workflowResultBlock(workflow.name, result)
  }
}

// ---- other chats ----

function askChat(turn: Turn, reply: Reply): Promise<string> | null {
  const chat = chatOf(turn.chatId)
  const linked = chat ? linkedChatsApart(chat, useAppStore.getState()) : []
  const request = linked.length > 0 ? take(reply, extractAskChatFence) : null
  return request && consult(request)

  async function consult({ chat: wanted, question }: { readonly chat: string; readonly question: string }) {
    const target = resolveLinkedChat(linked, wanted)
    const close = openRow(reply, "ask_linked_chat", `Ask · ${target?.title ?? wanted}`)
    if (!target) {
      const error = `No linked chat matches "${wanted}". Linked: ${linked.map(({ title }) => title).join(", ")}`
      close(false, error)
      return linkedChatAnswerBlock(wanted, false, "", error)
    }
    const { ok, answer, error } = await consultLinkedChat(turn, target.id, question)
    close(ok, answer || error || "")
    return linkedChatAnswerBlock(target.title, ok, answer, error)
  }
}

// ---- documents ----

function ingest(turn: Turn, reply: Reply): Promise<string> | null {
  const request = chatOf(turn.chatId)?.deepDive === "high" ? take(reply, extractIngestFence) : null
  return request && convert(request)

  async function convert({ path, images, ocrMaxPages }: NonNullable<typeof request>) {
    const close = openRow(reply, "sub_agent", "Deep Dive · ingest (OCR + convert + render pages)")
    const args = { path, images, ocr_max_pages: ocrMaxPages }
    try {
      const result = await invokeMainTool("convert_document", args, workingFolder(useAppStore.getState(), turn.chatId))
      close(true, result)
      return ingestResultBlock(true, parseJson(result))
    } catch (error) {
      close(false, messageOf(error))
      return ingestResultBlock(false, null, messageOf(error))
    }
  }
}

// ---- plans ----

function approvePlan(turn: Turn, reply: Reply): Promise<string> | null {
  const request = take(reply, extractPlanFence)
  // Claude Code may hand over the same plan twice, in its own way and in this one.
  if (request) reply.changeSegments(stripPlanFences)
  return request && runPlanApproval({ turn, reply, isAborted: turn.isStopped }, request, "fence")
}

function explainMistake(_turn: Turn, reply: Reply): string | null {
  const planError = planFenceError(reply.segments())
  if (planError) {
    reply.changeSegments(stripPlanFences)
    return planProtocolError(planError, "fence")
  }
  const ingestError = findIngestFenceError(reply.segments())?.error
  if (!ingestError) return null
  reply.changeSegments(stripIngestFences)
  return ingestProtocolError(ingestError)
}

const chatOf = (chatId: string): Chat | undefined => useAppStore.getState().chats[chatId]
