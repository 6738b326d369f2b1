import type { MessageSegment, SegmentOf } from "../../../common/records/chat.ts"

export type WorkSegment = SegmentOf<"thinking"> | SegmentOf<"tools">

/** `index` is the place in the message's segments, by which cards and steps are found again. */
export type TranscriptBlock =
  | { readonly kind: "work"; readonly index: number; readonly segments: readonly WorkSegment[] }
  | { readonly kind: "segment"; readonly index: number; readonly segment: Exclude<MessageSegment, WorkSegment> }

/** What the agent thinks and does between two texts or cards is one block. */
export function groupSegments(segments: readonly MessageSegment[], showThinking: boolean): readonly TranscriptBlock[] {
  const blocks: TranscriptBlock[] = []
  for (const [index, segment] of segments.entries()) {
    if (segment.kind === "tools" || segment.kind === "thinking") {
      const isShown = segment.kind === "tools" ? segment.steps.length > 0 : showThinking && segment.text.trim()
      if (!isShown) continue
      const last = blocks.at(-1)
      if (last?.kind === "work") blocks[blocks.length - 1] = { ...last, segments: [...last.segments, segment] }
      else blocks.push({ kind: "work", index, segments: [segment] })
    } else if (segment.kind !== "text" || segment.text.trim()) {
      blocks.push({ kind: "segment", index, segment })
    }
  }
  return blocks
}
