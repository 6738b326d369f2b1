import { ChevronDown, ChevronUp } from "lucide-react"
import { useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import { MarkdownView } from "../markdown/MarkdownView.tsx"
import type { CardProps } from "./index.ts"

/** Everything above reaches the model as a summary. Others have that of a shared chat without its words. */
export function CompactionMark({ segment: { messageCount, summary } }: CardProps<"compaction">) {
  const [isOpen, setIsOpen] = useState(false)
  const Chevron = isOpen ? ChevronUp : ChevronDown
  return (
    <>
      <button
        type="button"
        className="compaction"
        aria-expanded={isOpen}
        disabled={!summary}
        onClick={() => setIsOpen(!isOpen)}
      >
        <span>
          {countOf(messageCount, "earlier message")} summarized {summary && <Chevron className="i i12" />}
        </span>
      </button>
      {isOpen && <MarkdownView text={summary} className="small summary" />}
    </>
  )
}
