import { ChevronDown, ChevronRight } from "lucide-react"
import type { ReactNode } from "react"

interface StepLineProps {
  name: ReactNode
  /** What it is about. `code`: a path, a command, a search. */
  about?: ReactNode
  code?: boolean
  /** Age, duration or outcome, at the right end. */
  note?: ReactNode
  isOpen?: boolean
  /** Without it there is nothing to unfold. */
  onToggle?: (() => void) | undefined
}

/** The one line of a step in the thread. */
export function StepLine({ name, about, code = false, note, isOpen = false, onToggle }: StepLineProps) {
  const About = code ? "code" : "span"
  const content = (
    <>
      <b>{name}</b>
      {about && <About>{about}</About>}
    </>
  )
  const end = note && <time>{note}</time>
  if (!onToggle) {
    return (
      <div className="step-line">
        {content}
        {end}
      </div>
    )
  }
  const Chevron = isOpen ? ChevronDown : ChevronRight
  return (
    <button type="button" className="step-line" aria-expanded={isOpen} onClick={onToggle}>
      {content}
      <Chevron className="i i12" />
      {end}
    </button>
  )
}
