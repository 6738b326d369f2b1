import { isSame } from "../../common/isSame.ts"
import type { Attachment, ChatMessage, MessageSegment } from "../../common/records/chat.ts"
import type { ToolStep } from "../../common/records/tools.ts"
import { withFields } from "./changes.ts"

// What others get of a shared chat: what stands in it, and never what the agent has read or thought for it. Paths, folders
// and apps are those of the author: on another computer the agent would take them for files and accounts of the person
// there, and for a permission to use them.

type Shared<Record> = { readonly [Field in keyof Required<Record>]: boolean }

const MESSAGE: Shared<ChatMessage> = {
  ...{ id: true, role: true, segments: true, createdAt: true, attachments: true, streaming: true, failed: true },
  ...{ model: true, isStandIn: true, routing: true, autoRoute: true, protocol: true },
  ...{ mentions: false, madeHere: false },
}

const ATTACHMENT: Shared<Attachment> = {
  ...{ id: true, name: true, kind: true, bytes: true, dataUrl: true, unreadable: true },
  ...{ path: false, modelUrl: false, modelPages: false, modelAudio: false, modelText: false },
  modelTextTruncated: false,
}

const STEP: Shared<ToolStep> = {
  ...{ id: true, name: true, label: true, status: true, output: true, ending: true, approval: true },
  ...{ owner: true, parent: true, durationMs: true },
  ...{ detail: false, picture: false },
}

export function sharedMessage(message: ChatMessage): ChatMessage {
  const { attachments, segments, protocol } = message
  return withFields(only(message, MESSAGE), {
    // What the application told its model itself nobody sees.
    segments: protocol ? [] : segments.map(sharedSegment),
    attachments: attachments?.map((file) => only(file, ATTACHMENT)),
  })
}

/** Every segment keeps its place, by which cards are found. */
function sharedSegment(segment: MessageSegment): MessageSegment {
  switch (segment.kind) {
    case "thinking":
      return { ...segment, text: "" }
    case "tools":
      return { ...segment, steps: segment.steps.map(sharedStep) }
    case "compaction":
      return { ...segment, summary: "" }
    case "deepdive":
      return { ...segment, rounds: segment.rounds.map((round) => withFields(round, { output: undefined })) }
    default:
      return segment
  }
}

/** The empty output tells a model that the step has ended, and was not cut off. */
function sharedStep(step: ToolStep): ToolStep {
  const { output, approval } = step
  return withFields(only(step, STEP), {
    output: output && "",
    approval: approval && { ...approval, command: "" },
  })
}

const only = <Fields extends object>(record: Fields, shared: Shared<Fields>): Fields =>
  Object.fromEntries(Object.entries(record).filter(([name]) => shared[name as keyof Fields])) as Fields

/** The message with what is only known where it was written. */
export function withOwnParts(message: ChatMessage, own: ChatMessage | undefined): ChatMessage {
  if (!own) return message
  const { attachments = message.attachments, mentions, madeHere } = own
  const segments = message.segments.map((segment, index) => {
    const known = own.segments[index]
    return known && isSame(sharedSegment(known), segment) ? known : segment
  })
  return withFields(message, { attachments, mentions, madeHere, segments })
}

/** Whatever a message from elsewhere claims, nothing here is writing it. */
export function receivedMessage(message: ChatMessage): ChatMessage {
  const shared = sharedMessage(message)
  return shared.streaming ? withFields(shared, { streaming: false, routing: undefined }) : shared
}
