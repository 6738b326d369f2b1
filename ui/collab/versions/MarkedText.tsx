import type { AuthorRange } from "../session/authorship.ts"
import type { DiffPart } from "./wordDiff.ts"

/** What was added and taken away between two versions. */
export function DiffText({ parts }: { parts: readonly DiffPart[] }) {
  return parts.map(({ kind, text }, index) => {
    const Tag = kind === "added" ? "ins" : kind === "removed" ? "del" : "span"
    // biome-ignore lint/suspicious/noArrayIndexKey: the parts of one diff never move
    return <Tag key={index}>{text}</Tag>
  })
}

/** A text in the colours of those who wrote it. */
export function AuthorshipText({ text, ranges }: { text: string; ranges: readonly AuthorRange[] }) {
  return ranges.map(({ from, to, author }) =>
    author ? (
      <mark
        key={from}
        title={`${author.name} wrote this`}
        style={{ background: `${author.color}22`, boxShadow: `inset 0 -1px 0 ${author.color}8c` }}
      >
        {text.slice(from, to)}
      </mark>
    ) : (
      <span key={from}>{text.slice(from, to)}</span>
    ),
  )
}
