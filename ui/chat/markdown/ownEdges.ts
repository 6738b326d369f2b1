import type { Token } from "marked"
import { type Direction, directionOfSentences, FROM_THE_RIGHT, runsWholly } from "../../../common/textDirection.ts"

/**
 * For each block, the direction in which it runs when that may be another one than that of the text around it. A
 * paragraph of sentences stands at its own edge, and so do the greeting, the title or the points that belong to it.
 */
export function ownEdges(blocks: readonly Token[]): readonly (Direction | undefined)[] {
  if (!blocks.some(({ raw }) => FROM_THE_RIGHT.test(raw))) return []
  const edges = blocks.map(edgeOf)
  const shown = [...blocks.keys()].filter((index) => blocks[index]!.type !== "space")
  const follow = (index: number, other: number | undefined) => {
    const edge = other === undefined ? undefined : edges[other]
    if (edge && runsWholly(edge, blocks[index]!.raw)) edges[index] ??= edge
  }
  for (let at = shown.length - 2; at >= 0; at--) follow(shown[at]!, shown[at + 1])
  for (let at = 1; at < shown.length; at++)
    if (blocks[shown[at]!]!.type !== "heading") follow(shown[at]!, shown[at - 1])
  return edges
}

const known = new WeakMap<Token, Direction | undefined>()

/** Blocks are asked again at every word that is added to their text. */
function edgeOf(block: Token): Direction | undefined {
  if (block.type !== "paragraph" && block.type !== "blockquote") return undefined
  if (!known.has(block)) known.set(block, directionOfSentences(block.raw))
  return known.get(block)
}
