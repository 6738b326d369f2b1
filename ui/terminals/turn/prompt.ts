import type { Chat } from "../../../common/records/chat.ts"
import { attachedPlaybookBlock } from "../../engine/blocks/turnBlocks.ts"
import { deepDiveHighPromptSection } from "../../engine/deepdive/deepDiveHighPromptSection.ts"

interface PromptFacts {
  readonly chat: Chat
  readonly text: string
  readonly folder: string
  /** The conversation so far, when the agent does not know it. */
  readonly replay: string
  readonly playbook: string | undefined
  /** What it has to know of the playbook's files in the working folder. */
  readonly pickedFiles?: string
  readonly isFresh: boolean
  /** Not the user asks, but the application answers what the agent has asked for. */
  readonly followsUp: { readonly links: number; readonly protocol: number }
}

/** What the agent is told, and what the chat then remembers its session to know. */
export interface TurnPrompt {
  readonly prompt: string
  readonly told: Partial<Chat>
}

/** An effort beyond the highest: the word in the prompt makes Claude go to its limits. */
const ULTRA = "ultracode"

export const effortOf = (effort: string | undefined) => (effort === ULTRA ? "xhigh" : effort)

export function turnPrompt(facts: PromptFacts): TurnPrompt {
  const { chat, text, replay, followsUp } = facts
  const isAsked = followsUp.links === 0
  const playbook = playbookPart(facts)
  const depth = isAsked && followsUp.protocol === 0 ? depthPart(facts) : nothing
  const notes = isAsked && chat.pendingLinkNotes?.length ? `Note: ${chat.pendingLinkNotes.join(" ")}` : ""
  const ultra = isAsked && chat.engine === "claude" && chat.claudeEffort === ULTRA ? ULTRA : ""
  return {
    prompt: [ultra, replay, playbook.text, facts.pickedFiles, notes, depth.text, text].filter(Boolean).join("\n\n"),
    told: { ...playbook.told, ...depth.told, ...(notes && { pendingLinkNotes: undefined }) },
  }
}

interface Part {
  readonly text: string
  readonly told: Partial<Chat>
}

const nothing: Part = { text: "", told: {} }

function playbookPart({ chat, playbook, isFresh }: PromptFacts): Part {
  const { playbookId, cliPlaybookId } = chat
  if (!playbookId) {
    if (!cliPlaybookId) return nothing
    const note = "Note: the previously attached playbook has been detached - its procedure no longer binds this task."
    return { text: isFresh ? "" : note, told: { cliPlaybookId: undefined } }
  }
  if (!playbook || (!isFresh && cliPlaybookId === playbookId)) return nothing
  return { text: attachedPlaybookBlock(playbook), told: { cliPlaybookId: playbookId } }
}

const LIGHT_DIVE = `## Deep Dive (light)
The user wants a deeper, more thorough pass than usual — on whatever they actually asked for. If the work is large or parallel enough to be worth splitting (a big corpus, a broad codebase, a question with several independent threads), work in waves: scout it, partition into non-overlapping scopes, delegate each to a sub-agent (your own Agent/sub-agent tools), verify coverage, then synthesise the answer yourself. If it is a corpus sweep whose findings should outlive this chat, distil them into the memory vault as QBF notes rather than leaving them in chat; for a one-off research or analysis answer, no vault notes are needed. Do not turn the request into a document-ingestion job.`

function depthPart({ chat, folder, isFresh }: PromptFacts): Part {
  const { deepDive, cliDeepDive } = chat
  if (deepDive !== "low" && deepDive !== "high") {
    if (!cliDeepDive) return nothing
    const note =
      "Note: Deep Dive mode has been turned OFF for this chat — the review protocol no longer applies; answer normally."
    return { text: isFresh ? "" : note, told: { cliDeepDive: undefined } }
  }
  if (!isFresh && cliDeepDive === deepDive) return nothing
  return { text: deepDive === "high" ? deepDiveHighPromptSection(folder) : LIGHT_DIVE, told: { cliDeepDive: deepDive } }
}
