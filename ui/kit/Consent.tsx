import { memo, useEffect, useState } from "react"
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
/** With the letter behind it. */
const SIGN_IN_WORD = /([^\p{L}\p{M}\p{N}\s]+\S\p{M}*)/u

/**
 * Lines break between words alone: a flag that is torn at its hyphens reads like another command. Boxes stand from left
 * to right, whatever is in them. So beside Arabic or Hebrew there are none, and each sign holds on to the letter behind it.
 */
const wordsOf = (text: string) => {
  const hasBoxes = !FROM_THE_RIGHT.test(text)
  return text.split(hasBoxes ? /(\S+)/ : SIGN_IN_WORD).map((part, index) => {
    if (index % 2 === 0 || PLAIN_WORD.test(part)) return part
    return (
      // biome-ignore lint/suspicious/noArrayIndexKey: the text does not change
      <span key={index} className={hasBoxes ? "box" : "joint"}>
        {part}
      </span>
    )
  })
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
