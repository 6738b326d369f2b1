import "./markdown.css"
import { memo, useEffect, useRef, useState } from "react"
import { copySelection } from "../../../common/documents/frame/selectedText.ts"
import { isSentenceFromTheRight } from "../../../common/textDirection.ts"
import { cx, useWasEver } from "../../kit/index.ts"
import { closeOpenMarks } from "./closeOpenMarks.ts"
import { KeptSelection } from "./KeptSelection.tsx"
import { MarkdownBlocks } from "./MarkdownBlock.tsx"
import { type ParsedMarkdown, parseMarkdown, readAgain } from "./parseMarkdown.ts"

interface MarkdownViewProps {
  text: string
  /** The text is still being written. */
  streaming?: boolean
  className?: string
  id?: string
}

/**
 * Markdown as elements of the page: tables, formulas, coloured code, and links to Library documents. HTML in the text is
 * shown, never run. Clicks on links reach the elements around the view first.
 */
export const MarkdownView = memo(function MarkdownView({ text, streaming = false, className, id }: MarkdownViewProps) {
  const parsed = useRef<ParsedMarkdown>(undefined)
  const grew = useRef(false)
  const wasStreamed = useWasEver(streaming)
  const isLive = useAfterglow(streaming)
  const view = useRef<HTMLDivElement>(null)

  const source = text.replace(/\r\n?/g, "\n")
  const shown = streaming ? closeOpenMarks(source) : source
  const before = streaming || grew.current ? parsed.current : undefined
  if (parsed.current?.text !== shown) parsed.current = parseMarkdown(shown, before)
  if (grew.current && !streaming) parsed.current = readAgain(parsed.current)
  grew.current = streaming
  const direction = useDirection(parsed.current, streaming)
  return (
    // Lines that one has watched coming are not broken anew afterwards.
    <div
      ref={view}
      id={id}
      dir={direction}
      className={cx("prose", wasStreamed && "written", className)}
      onCopy={copySelection}
    >
      <KeptSelection within={view}>
        <MarkdownBlocks blocks={parsed.current.blocks} live={isLive} />
      </KeptSelection>
    </div>
  )
})

/** The first words may be a foreign name, so its first paragraph tells. A text that is being written turns once at most. */
function useDirection({ blocks }: ParsedMarkdown, streaming: boolean): "rtl" | "ltr" {
  const shown = useRef<("rtl" | "ltr")[]>([])
  const texts = blocks.filter(({ type, raw }) => type !== "code" && /\p{L}/u.test(raw))
  // A table may be a list of foreign words.
  const first = texts.find(({ type }) => type !== "table") ?? texts[0]
  const direction = isSentenceFromTheRight(first?.raw ?? "") ? "rtl" : "ltr"
  if (first && !shown.current.includes(direction)) shown.current.push(direction)
  return (streaming && shown.current.at(-1)) || direction
}

const FADE_MS = 400

/** Stays true until the last words have faded in. */
function useAfterglow(streaming: boolean): boolean {
  const [isGlowing, setIsGlowing] = useState(streaming)
  useEffect(() => {
    if (streaming) setIsGlowing(true)
    const timer = streaming ? undefined : setTimeout(() => setIsGlowing(false), FADE_MS)
    return () => clearTimeout(timer)
  }, [streaming])
  return streaming || isGlowing
}
