import { Marked, type Token } from "marked"
import { markdownExtensions } from "./markdownExtensions.ts"

const markdown = new Marked({ gfm: true, breaks: false, extensions: undefined })
markdown.use({ extensions: markdownExtensions })

export interface ParsedMarkdown {
  readonly text: string
  readonly blocks: readonly Token[]
  readonly links: Links
}

type Links = ReturnType<typeof markdown.lexer>["links"]

/**
 * Reads a text into its top-level blocks. When it goes on from `before`, only what may have changed is read again: all
 * earlier blocks keep their identity, so that nobody draws them anew.
 */
export function parseMarkdown(text: string, before?: ParsedMarkdown): ParsedMarkdown {
  const kept = before ? unchangedPart(text, before) : nothingKept
  const { blocks, links } = readBlocks(text.slice(kept.length), kept.links)
  return { text, blocks: kept.blocks.length > 0 ? [...kept.blocks, ...blocks] : blocks, links }
}

/** Marks by the hundred inside each other, which neither the reader nor the page can follow, stay as they were written. */
function readBlocks(text: string, known: Links): Pick<ParsedMarkdown, "blocks" | "links"> {
  const lexer = new markdown.Lexer(markdown.defaults)
  Object.assign(lexer.tokens.links, known)
  try {
    const blocks = lexer.lex(text)
    if (!isDeeperThan(MAX_DEPTH, blocks)) return { blocks, links: blocks.links }
  } catch {
    // The reader itself ran out of stack.
  }
  return { blocks: [{ type: "code", raw: text, text }], links: known }
}

/** A quote takes two, a list four: one for each list of tokens and one for each token. */
const MAX_DEPTH = 400

function isDeeperThan(depth: number, whole: object): boolean {
  let level = [whole]
  for (let left = depth; left > 0 && level.length > 0; left--) {
    level = level.flatMap((part) => Object.values(part).filter((value) => typeof value === "object" && value !== null))
  }
  return level.length > 0
}

const nothingKept = { length: 0, blocks: [] as readonly Token[], links: {} as Links }

const FORMULA_START = /^ {0,3}(?:\$\$|\\\[)/m
/** The lines of a formula may look like so many lists and headings until it is closed. */
const FORMULA_BLOCKS = 12

/** Everything before the last block with content, or an open formula, which the next words may turn into something else. */
function unchangedPart(text: string, before: ParsedMarkdown): typeof nothingKept {
  const last = before.blocks.findLastIndex(({ type }) => type !== "space")
  const open = before.blocks.findIndex(
    ({ type, raw }, index) =>
      index > last - FORMULA_BLOCKS && /^(paragraph|heading)$/.test(type) && FORMULA_START.test(raw),
  )
  const blocks = before.blocks.slice(0, open < 0 ? Math.max(last, 0) : open)
  const length = blocks.reduce((sum, { raw }) => sum + raw.length, 0)
  const isWhole = blocks.map(({ raw }) => raw).join("") === text.slice(0, length)
  return isWhole ? { length, blocks, links: before.links } : nothingKept
}
