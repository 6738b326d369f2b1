import "./workspaceCards.css"
import { ChevronDown, ChevronUp } from "lucide-react"
import { type ReactNode, useState } from "react"

interface WorkspaceCardProps {
  icon: ReactNode
  title: ReactNode
  children?: ReactNode
}

/** The frame of every card about the workspace. */
export function WorkspaceCard({ icon, title, children }: WorkspaceCardProps) {
  return (
    <section className="card workspace-card">
      <h3>
        {icon}
        <span className="cut">{title}</span>
      </h3>
      {children}
    </section>
  )
}

/** Folds the end of a long list away. */
export function useShowMore<Item>(list: readonly Item[], limit: number) {
  const [open, setOpen] = useState(false)
  const shown = open ? list : list.slice(0, limit)
  return { shown, folded: list.length - shown.length, open, toggle: () => setOpen(!open) }
}

interface ShowMoreButtonProps {
  folded: number
  open: boolean
  toggle: () => void
}

export function ShowMoreButton({ folded, open, toggle }: ShowMoreButtonProps) {
  if (folded === 0 && !open) return null
  const Chevron = open ? ChevronUp : ChevronDown
  return (
    <button type="button" className="show-more" onClick={toggle}>
      {open ? "Show fewer" : `Show all (${folded} more)`} <Chevron className="i i12" />
    </button>
  )
}
