import type { Attachment, ContextItem, Mention, SendOptions, VideoMark } from "../../../common/records/chat.ts"
import { formatTimecode } from "../../kit/display/timecode.ts"

export interface SentParts {
  readonly attachments: readonly Attachment[]
  readonly mentions: readonly Mention[]
  readonly quote: string | undefined
  readonly mark: VideoMark | undefined
}

/** What goes with a message beside its text. */
export function buildSendOptions({ attachments, mentions, quote, mark }: SentParts): SendOptions {
  const context: readonly ContextItem[] = [
    ...(quote ? [{ label: QUOTE_LABEL, text: quote, quote: true }] : []),
    ...(mark ? [playheadItem(mark)] : []),
  ]
  return {
    ...(attachments.length > 0 ? { attachments } : {}),
    ...(mentions.length > 0 ? { mentions } : {}),
    ...(context.length > 0 ? { context } : {}),
  }
}

const QUOTE_LABEL = "Replying to excerpt"

function playheadItem(mark: VideoMark): ContextItem {
  const label = formatTimecode(mark.seconds)
  const frame = mark.frame === undefined ? "" : ` (frame ${mark.frame})`
  return { label, text: `Playhead at ${label}${frame}.`, mark }
}
