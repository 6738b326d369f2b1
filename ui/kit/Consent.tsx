import { Fragment, memo, type ReactNode, useEffect, useState } from "react"
import { FROM_THE_RIGHT } from "../../common/textDirection.ts"
import { Button, type ButtonProps } from "./Button.tsx"
import { cx } from "./cx.ts"

/**
 * All that the user is asked to agree to, a line for each thing. It scrolls where it is long, so that the answers below
 * it stay in sight. Texts of others have passed `inOneLine` or `inItsLines`.
 */
export const AskedText = memo(({ text, id }: { text: string; id?: string }) => {
  const isShort = text.length < SHORT_TEXT
  const lines = text.split("\n")
  const rest = lines.splice(SINGLE_LINES)
  const blocks = Array.from({ length: Math.ceil(rest.length / BLOCK_LINES) }, (_, index) =>
    rest.slice(index * BLOCK_LINES, (index + 1) * BLOCK_LINES),
  )
  return (
    <pre id={id} className={cx("asked", text.includes("\n") && "listed")}>
      {lines.map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the text does not change
        <span key={index} className="line">
          <Line text={line} isShort={isShort} />
        </span>
      ))}
      {blocks.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the text does not change
        <span key={index} className="line block" style={{ containIntrinsicHeight: `auto ${block.length}lh` }}>
          {block.join("\n")}
        </span>
      ))}
    </pre>
  )
})

// An element for each word, or only for each line, of a whole file would keep the page busy for long.
const SHORT_TEXT = 10_000
const SINGLE_LINES = 200
const BLOCK_LINES = 200

function Line({ text, isShort }: { text: string; isShort: boolean }) {
  const [label = ""] = /^[A-Z][\w ]{0,30}: /.exec(text) ?? []
  const rest = text.slice(label.length)
  return (
    <>
      {label && <small>{label}</small>}
      {isShort ? wordsOf(rest) : rest}
    </>
  )
}

/** No line tears them, and a screen reader says an element of its own by itself. */
const PLAIN_WORD = /^[“"'(]?[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\d]*[”"').,;:!?]*$/u
/** With the letter behind them. Whole rows of signs may be torn. */
const SIGNS_IN_WORD = /([^\p{L}\p{M}\p{N}\s]{1,20}\S\p{M}*)/u

/** What is in quotes, or else a word. Hebrew has quotes within its short forms. */
const ARGUMENT = /((?<![\p{L}\p{N}])(?:"(?:\\.|[^"\\])*"|"[^"]*"|'[^']*')(?![\p{L}\p{N}])|[^\s",]+)/u

/** Lines break between words alone: a flag that is torn at its hyphens reads like another command. */
const wordsOf = (text: string) =>
  FROM_THE_RIGHT.test(text)
    ? text.split(ARGUMENT).map(argument)
    : text.split(/(\s+)/).map((part, index) =>
        // biome-ignore lint/suspicious/noArrayIndexKey: the text does not change
        index % 2 || PLAIN_WORD.test(part) ? part : <span key={index}>{part}</span>,
      )

/**
 * Boxes stand from left to right, whatever is in them, so there are none beside Arabic or Hebrew. But what is in quotes,
 * each path and what stands on either side of an arrow keep their places, or a copy would seem to go the other way.
 */
function argument(part: string, index: number): ReactNode {
  // biome-ignore-start lint/suspicious/noArrayIndexKey: the text does not change
  if (/^(?:→|[<>|&]+)$/.test(part)) return <i key={index}>{part}</i>
  const joined = part.split(SIGNS_IN_WORD).map((piece, at) => (at % 2 ? <b key={at}>{piece}</b> : piece))
  const isName = /^["']/.test(part) || (part.includes("/") && /\p{L}/u.test(part))
  return isName ? (
    <bdi key={index} dir="ltr">
      {joined}
    </bdi>
  ) : (
    <Fragment key={index}>{joined}</Fragment>
  )
  // biome-ignore-end lint/suspicious/noArrayIndexKey: the text does not change
}

interface AnswersProps extends Pick<ButtonProps, "size"> {
  refuse: string
  agree: string
  /** The ids of all that tells what is asked: whoever comes to an answer by its key hears it there. */
  about?: string
  danger?: boolean
  canAgree?: boolean
  onAnswer: (agreed: boolean) => void
}

/** The second press of a double click, or one that was meant for what stood here before, comes within this time. */
const FIRST_MOMENT_MS = 600

/** Answers a question that came by itself. They take no press in the moment in which they appear: give each a key. */
export function Answers({
  refuse,
  agree,
  about,
  danger = false,
  canAgree = true,
  size = "md",
  onAnswer,
}: AnswersProps) {
  const [isNew, setIsNew] = useState(true)
  useEffect(() => {
    const timer = setTimeout(setIsNew, FIRST_MOMENT_MS, false)
    return () => clearTimeout(timer)
  }, [])
  const answer = (agreed: boolean) => ({
    size,
    "aria-describedby": about,
    "aria-disabled": isNew,
    onClick: () => isNew || onAnswer(agreed),
  })
  return (
    <div className="answers">
      <Button variant="ghost" {...answer(false)}>
        {refuse}
      </Button>
      <Button variant={danger ? "danger" : "primary"} disabled={!canAgree} {...answer(true)}>
        {agree}
      </Button>
    </div>
  )
}
