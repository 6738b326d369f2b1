import { ChevronDown, ChevronUp } from "lucide-react"
import { useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import { MarkdownView } from "../markdown/MarkdownView.tsx"
import type { CardProps } from "./index.ts"

/** Everything above reaches the model as a summary. */
export function CompactionMark({ segment: { messageCount, summary } }: CardProps<"compaction">) {
  const [isOpen, setIsOpen] = useState(false)
  const Chevron = isOpen ? ChevronUp : ChevronDown
  return (
    <>
      <button type="button" className="compaction" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        <span>
          {countOf(messageCount, "earlier message")} summarized <Chevron className="i i12" />
        </span>
      </button>
      {isOpen && <MarkdownView text={summary} className="small summary" />}
    </>
  )
}
