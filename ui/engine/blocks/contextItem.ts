import type { ContextItem, VideoMark } from "../../../common/records/chat.ts"

/** The block for a moment of a video, a quoted passage or a picked section that a user message points at. */
export function contextSegmentBlock(item: ContextItem): string {
  if (item.mark) return videoTimecode(item.label, item.mark)
  if (item.quote) {
    return `<quoted_reply>
The user highlighted this excerpt from an earlier assistant message and is replying to it specifically. Treat their message as a follow-up about this passage:
"""
${item.text}
"""
</quoted_reply>`
  }
  const path = item.path ? ` css_path=${JSON.stringify(item.path)}` : ""
  return `<selected_section label=${JSON.stringify(item.label)}${path}>
\`\`\`html
${item.text}
\`\`\`
</selected_section>`
}

function videoTimecode(label: string, { seconds, frame, fps, duration }: VideoMark): string {
  const playhead = `${seconds.toFixed(2)}s`
  const attributes = [
    `playhead=${playhead}`,
    frame !== undefined && `frame=${frame}`,
    fps && `fps=${fps}`,
    duration && `total=${duration.toFixed(2)}s`,
  ]
    .filter(Boolean)
    .join(" ")
  const position = frame === undefined ? playhead : `frame ${frame}`
  return `<video_timecode ${attributes}>
The user was paused at ${label} in the video when they wrote this. Unless they say otherwise, they mean whatever is on screen at that moment — find the Sequence or component covering ${position} in the project source and change that, not the whole film.
</video_timecode>`
}
