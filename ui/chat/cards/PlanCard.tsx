import { ChevronDown, ChevronRight, FileText, Pencil } from "lucide-react"
import { useId, useState } from "react"
import { Answers } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { messageKey } from "../../state/unsaved/unsaved.ts"
import { useUnsaved } from "../../state/unsaved/useUnsaved.ts"
import { MarkdownView } from "../markdown/MarkdownView.tsx"
import type { CardProps } from "./index.ts"
import { UnansweredRequest } from "./UnansweredRequest.tsx"

const NO_FEEDBACK = { text: "" }

/** A plan that the agent carries out once the user has approved it. */
export function PlanCard({ chatId, message, index, segment, enabled }: CardProps<"approval">) {
  const { form, change, discard } = useUnsaved(messageKey(chatId, message.id, index), NO_FEEDBACK)
  const feedback = form.text
  const id = useId()
  const { token, title, planDocId, planMarkdown, decided } = segment
  if (decided || !enabled) return <SettledPlan {...segment} unsent={feedback} />
  const { resolvePlanApproval } = useAppStore.getState()
  const requestChanges = () => {
    discard()
    resolvePlanApproval(token, false, feedback.trim())
  }
  return (
    <form
      className="card waits"
      aria-label={`Plan: ${title}`}
      onSubmit={(event) => {
        event.preventDefault()
        if (feedback.trim()) requestChanges()
      }}
    >
      <h3>{title}</h3>
      <MarkdownView id={id} text={planMarkdown} className="small" />
      <label className="option own">
        <Pencil className="i i14" />
        <input
          placeholder="What should change?"
          aria-label="What should change?"
          value={feedback}
          onChange={(event) => change({ text: event.target.value })}
        />
      </label>
      <footer>
        <LibraryLink docId={planDocId} />
        <Answers
          refuse="Request changes"
          agree="Approve"
          about={id}
          // What is written above would reach nobody.
          canAgree={feedback.trim() === ""}
          onAnswer={(approved) => (approved ? resolvePlanApproval(token, true) : requestChanges())}
        />
      </footer>
    </form>
  )
}

/** The plan can still be read, and what the user had begun to write about it when its turn ended. */
function SettledPlan({
  title,
  planDocId,
  planMarkdown,
  decided,
  unsent,
}: CardProps<"approval">["segment"] & { readonly unsent: string }) {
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
      {isOpen && <LibraryLink docId={planDocId} />}
      {!decided && <UnansweredRequest />}
      {!decided && unsent && <p className="as-typed">Not sent: {unsent}</p>}
    </div>
  )
}

function LibraryLink({ docId }: { docId: string | undefined }) {
  if (!docId) return null
  return (
    <button type="button" className="link" onClick={() => useAppStore.getState().openLibraryDoc(docId)}>
      <FileText className="i i14" /> Open in Library
    </button>
  )
}
