import type { ReactNode } from "react"
import { RunningMark } from "./RunningMark.tsx"

interface ListEntryProps {
  name: string
  /** What it is for, on two lines at most. */
  text: string
  isActive: boolean
  isRunning: boolean
  onSelect: () => void
  /** The facts below. */
  children: ReactNode
}

/** A workflow or a routine in its list. */
export function ListEntry({ name, text, isActive, isRunning, onSelect, children }: ListEntryProps) {
  return (
    <button type="button" className="entry" aria-current={isActive ? "true" : undefined} onClick={onSelect}>
      <span className="entry-name">
        <b className="cut">{name}</b>
        {isRunning && <RunningMark />}
      </span>
      <span className="entry-text">{text}</span>
      <small>{children}</small>
    </button>
  )
}

/** Stands for a list that has not been read yet. */
export function PlaceholderEntries({ count }: { count: number }) {
  return (
    <div className="placeholders" role="status" aria-label="Loading">
      {Array.from({ length: count }, (_none, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they are all alike
        <i key={index} />
      ))}
    </div>
  )
}
