import type { ChatArtifact, ChatMessage, TurnTranscript } from "../../../common/records/chat.ts"
import type { ContentPart, ModelMessage } from "../../../common/records/models.ts"
import { attachedFilesBlock } from "../blocks/attachedFiles.ts"
import { mentionsBlock } from "../blocks/mentions.ts"
import { segmentNote } from "./segmentNotes.ts"

interface ModelHistoryOptions {
  /** The model can be given sound. */
  readonly hearing?: boolean
  /** What was really exchanged with the model, by the id of the answer it led to. */
  readonly transcripts?: ReadonlyMap<string, TurnTranscript>
}

/**
 * The chat as a model reads it. Stored transcripts take the place of the answers they belong to, as the very objects
 * of the map; every other message is told by its text and by notes for what happened in it.
 */
export function buildModelHistory(
  messages: readonly ChatMessage[],
  artifacts: readonly ChatArtifact[],
  { hearing = true, transcripts }: ModelHistoryOptions = {},
): ModelMessage[] {
  const latestArtifactMessage = messages.findLast(
    ({ role, streaming, segments }) =>
      role !== "user" && !streaming && segments.some((segment) => segment.kind === "artifact"),
  )
  return messages.flatMap((message): readonly ModelMessage[] => {
    if (message.streaming) return []
    const transcript = message.role === "assistant" ? transcripts?.get(message.id) : undefined
    if (transcript?.length) return transcript
    const isLatest = message === latestArtifactMessage
    // What the user wrote is never cleaned up: only a model imitates calls and notes.
    const pieces = message.segments.map((segment) =>
      message.role === "user" && segment.kind === "text" ? segment.text : segmentNote(segment, artifacts, isLatest),
    )
    if (message.role !== "user") return textMessage("assistant", pieces)
    if (message.attachments?.length) pieces.push(attachedFilesBlock(message.attachments, { hearing }))
    if (message.mentions?.length) pieces.push(mentionsBlock(message.mentions))
    return withMedia(message, textMessage("user", pieces), hearing)
  })
}

function textMessage(role: "user" | "assistant", pieces: readonly string[]): ModelMessage[] {
  const content = pieces.filter(Boolean).join("\n\n").trim()
  return content ? [{ role, content }] : []
}

/** Pictures and sound travel as parts of their own beside the text. */
function withMedia(
  { attachments = [] }: ChatMessage,
  [message]: readonly ModelMessage[],
  hearing: boolean,
): ModelMessage[] {
  const pictures = attachments.flatMap(({ modelUrl, modelPages = [] }) => [
    ...(modelUrl ? [modelUrl] : []),
    ...modelPages,
  ])
  const clips = hearing ? attachments.flatMap(({ modelAudio }) => (modelAudio?.data ? [modelAudio] : [])) : []
  if (!pictures.length && !clips.length) return message ? [message] : []
  const what = pictures.length ? "image" : "recording"
  const text = message?.content ?? `The user attached this ${what} with no other message.`
  return [
    {
      role: "user",
      content: [
        { type: "text", text: String(text) },
        ...pictures.map((url): ContentPart => ({ type: "image_url", image_url: { url } })),
        ...clips.map(({ data, format }): ContentPart => ({ type: "input_audio", input_audio: { data, format } })),
      ],
    },
  ]
}

/** Puts a block in front of the newest request. The message itself is replaced, not changed. */
export function prependToLastUserMessage(messages: ModelMessage[], block: string): void {
  const index = messages.findLastIndex(({ role }) => role === "user")
  const message = messages[index]
  if (message) messages[index] = { ...message, content: withTextInFront(message.content, block) }
}

function withTextInFront(content: ModelMessage["content"], block: string): ModelMessage["content"] {
  if (!Array.isArray(content)) return `${block}\n\n${content ?? ""}`
  const first = content.findIndex((part) => part.type === "text")
  const part = content[first]
  if (part?.type !== "text") return [{ type: "text", text: block }, ...content]
  return content.with(first, { ...part, text: `${block}\n\n${part.text}` })
}
