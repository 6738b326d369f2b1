import type { MarkedToken, Token, Tokens } from "marked"
import { type CSSProperties, memo } from "react"
import { type Direction, isRightToLeft, isSentenceFromTheRight } from "../../../common/textDirection.ts"
import { cx } from "../../kit/index.ts"
import { CodeBlock } from "./CodeBlock.tsx"
import { Formula } from "./Formula.tsx"
import { InlineText } from "./InlineText.tsx"
import type { MathToken } from "./markdownExtensions.ts"
import { ownEdges } from "./ownEdges.ts"

interface BlocksProps {
  blocks: readonly Token[]
  /** New words fade in at the end of the last block. */
  live: boolean
}

export function MarkdownBlocks({ blocks, live }: BlocksProps) {
  const last = blocks.findLastIndex(({ type }) => type !== "space")
  const edges = ownEdges(blocks)
  return blocks.map((block, index) => (
    <MarkdownBlock
      // biome-ignore lint/suspicious/noArrayIndexKey: texts only grow at their end
      key={index}
      block={block as MarkedToken | MathToken}
      dir={edges[index]}
      // The block before the last stays live for a while, or its last words would stop half-way.
      live={live && index >= last - 2}
    />
  ))
}

interface BlockProps {
  // The extensions make no other token than the formula, so the union is complete.
  block: MarkedToken | MathToken
  /** None: that of the text around it. */
  dir: Direction | undefined
  live: boolean
}

/** A sentence that begins with a foreign name runs as the text around it does, not as the name. */
const bearingOf = (text: string) => (isRightToLeft(text) === isSentenceFromTheRight(text) ? undefined : "as-answer")

const MarkdownBlock = memo(function MarkdownBlock({ block, dir, live }: BlockProps) {
  switch (block.type) {
    case "space":
    case "def":
      return null
    case "heading": {
      const Heading = `h${Math.min(block.depth, 6)}` as "h1"
      return (
        <Heading dir={dir} className={bearingOf(block.raw)}>
          <InlineText tokens={block.tokens} live={live} />
        </Heading>
      )
    }
    case "paragraph":
      return (
        <p dir={dir} className={bearingOf(block.raw)}>
          <InlineText tokens={block.tokens} live={live} />
        </p>
      )
    case "code":
      return <CodeBlock code={block.text} label={block.lang ?? ""} />
    case "blockquote":
      return (
        <blockquote dir={dir}>
          <MarkdownBlocks blocks={block.tokens} live={live} />
        </blockquote>
      )
    case "hr":
      return <hr />
    case "math":
      return <Formula tex={block.text} block />
    case "list":
      return <MarkdownList list={block} dir={dir} live={live} />
    case "table":
      return <MarkdownTable table={block} live={live} />
    case "html":
      return <p className="as-written">{block.text.trimEnd()}</p>
    default:
      return <InlineText tokens={[block]} live={live} />
  }
})

function MarkdownList({ list, dir, live }: Pick<BlockProps, "dir" | "live"> & { list: Tokens.List }) {
  const start = list.start === "" ? 1 : list.start
  const items = list.items.map((item, index) => (
    <ListItem
      // biome-ignore lint/suspicious/noArrayIndexKey: lists only grow at their end
      key={index}
      item={item}
      number={list.ordered ? start + index : undefined}
      live={live && index >= list.items.length - 2}
      grows={live}
    />
  ))
  if (!list.ordered) return <ul dir={dir}>{items}</ul>
  // The type knows no properties of our own.
  const room = { "--digits": String(start + items.length - 1).length } as CSSProperties
  return (
    <ol dir={dir} start={start} style={room}>
      {items}
    </ol>
  )
}

interface RowProps {
  live: boolean
  /** Its list or table is read anew at every word, and the same source is taken to look the same until that ends. */
  grows: boolean
}

const ListItem = memo(
  function ListItem({ item, number, live }: RowProps & { item: Tokens.ListItem; number: number | undefined }) {
    return (
      <li
        className={cx(item.task && "task", bearingOf(item.text))}
        data-number={number === undefined ? undefined : `${number}.`}
      >
        <MarkdownBlocks blocks={item.tokens} live={live} />
      </li>
    )
  },
  (before, now) =>
    now.grows &&
    before.number === now.number &&
    before.live === now.live &&
    before.item.raw === now.item.raw &&
    before.item.loose === now.item.loose,
)

function MarkdownTable({ table, live }: { table: Tokens.Table; live: boolean }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
    // biome-ignore lint/a11y/useSemanticElements: it is no part of a form
    <div className="sideways" role="group" aria-label="Table" tabIndex={0}>
      <table dir="auto">
        <thead>
          <TableRow cells={table.header} live={live && table.rows.length < 2} grows={live} />
        </thead>
        <tbody>
          {table.rows.map((cells, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: tables only grow at their end
            <TableRow key={index} cells={cells} live={live && index >= table.rows.length - 2} grows={live} />
          ))}
        </tbody>
      </table>
    </div>
  )
}

/** A date, an amount with its currency or a file name, which neither a blank nor a hyphen in it must tear apart. */
const UNBROKEN = /^(?:\S{1,32}|.{0,14})$/

const TableRow = memo(
  function TableRow({ cells, live }: RowProps & { cells: readonly Tokens.TableCell[] }) {
    return (
      <tr>
        {cells.map((cell, index) => {
          const Cell = cell.header ? "th" : "td"
          const className = UNBROKEN.test(cell.text) ? "whole" : undefined
          const style = cell.align ? { textAlign: cell.align } : undefined
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: columns stay where they are
            <Cell key={index} className={className} style={style}>
              <InlineText tokens={cell.tokens} live={live} />
            </Cell>
          )
        })}
      </tr>
    )
  },
  (before, now) =>
    now.grows &&
    before.live === now.live &&
    before.cells.length === now.cells.length &&
    before.cells.every((cell, index) => cell.text === now.cells[index]!.text),
)
