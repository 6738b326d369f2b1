import { Folder, Quote, Sparkles, SquareMousePointer, Video } from "lucide-react"
import type { ContextItem, Mention } from "../../../common/records/chat.ts"
import { formatTimecode } from "../../kit/display/timecode.ts"
import { AppIcon } from "../../kit/icons/AppIcon.tsx"
import { connectorChipStyle } from "../../models/connectors.ts"

/** What the user pointed at when asking. */
export function ContextChip({ item }: { item: ContextItem }) {
  const { quote, mark, label, path, text } = item
  if (quote) {
    return (
      <blockquote className="quoted" title={text}>
        <Quote className="i i12" /> <span>{text}</span>
      </blockquote>
    )
  }
  return (
    <span className="file-chip context" title={path ?? text}>
      {mark ? <Video className="i i14" /> : <SquareMousePointer className="i i14" />}
      <span className="cut">{mark ? formatTimecode(mark.seconds) : label}</span>
    </span>
  )
}

export function MentionChip({ mention: { kind, ref, label } }: { mention: Mention }) {
  return (
    <span className="mention" style={kind === "app" ? connectorChipStyle(ref) : undefined} title={ref}>
      {kind === "app" && <AppIcon id={ref} name={label} size={14} />}
      {kind === "folder" && <Folder className="i i14" />}
      {kind === "skill" && <Sparkles className="i i14" />}
      <span className="cut">{label}</span>
    </span>
  )
}
