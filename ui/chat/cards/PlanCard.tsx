import { ChevronDown, ChevronRight, FileText, Pencil } from "lucide-react"
import { useState } from "react"
import { Answers } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { MarkdownView } from "../markdown/MarkdownView.tsx"
import { useKeptState } from "../transcript/useKeptState.ts"
import type { CardProps } from "./index.ts"
import { UnansweredRequest } from "./UnansweredRequest.tsx"

/** A plan that the agent carries out once the user has approved it. */
export function PlanCard({ segment, enabled }: CardProps<"approval">) {
  const [feedback, setFeedback] = useKeptState(segment, "feedback", "")
  const { token, title, planDocId, planMarkdown, decided } = segment
  if (decided || !enabled) return <SettledPlan {...segment} />
  const { resolvePlanApproval, openLibraryDoc } = useAppStore.getState()
  const requestChanges = () => resolvePlanApproval(token, false, feedback.trim())
  return (
    <form
      className="card waits"
      onSubmit={(event) => {
        event.preventDefault()
        if (feedback.trim()) requestChanges()
      }}
    >
      <h3>{title}</h3>
      <MarkdownView text={planMarkdown} className="small" />
      <label className="option own">
        <Pencil className="i i14" />
        <input
          placeholder="What should change?"
          aria-label="What should change?"
          value={feedback}
          onChange={(event) => setFeedback(event.target.value)}
        />
      </label>
      <footer>
        {planDocId && (
          <button type="button" className="link" onClick={() => openLibraryDoc(planDocId)}>
            <FileText className="i i14" /> Open in Library
          </button>
        )}
        <Answers
          refuse="Request changes"
          agree="Approve"
          // What is written above would reach nobody.
          canAgree={feedback.trim() === ""}
          onAnswer={(approved) => (approved ? resolvePlanApproval(token, true) : requestChanges())}
        />
      </footer>
    </form>
  )
}

/** The plan can still be read. */
function SettledPlan({ title, planMarkdown, decided }: CardProps<"approval">["segment"]) {
  const [isOpen, setIsOpen] = useState(false)
  const Chevron = isOpen ? ChevronDown : ChevronRight
  return (
    <div className="told">
      <button type="button" className="told-head" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        <b>{title}</b>
        <small>{decided ? (decided === "approved" ? "Approved" : "Changes requested") : "Plan"}</small>
        <Chevron className="i i12" />
      </button>
      {isOpen && <MarkdownView text={planMarkdown} className="small" />}
      {!decided && <UnansweredRequest />}
    </div>
  )
}
