import { applySplices, type Splice } from "./splices.ts"
import { findCloseIdx, scanTags, type Tag } from "./tags.ts"

/** The places of the elements directly within one. */
export function childrenOf(tags: readonly Tag[], parent: number, close: number): number[] {
  const children: number[] = []
  for (let at = parent + 1; at < close; at++) {
    children.push(at)
    const end = findCloseIdx(tags, at, tags[at]!.name)
    if (end > 0) at = end
  }
  return children
}

export function withoutElements(xml: string, names: ReadonlySet<string>): string {
  const tags = scanTags(xml)
  const removals: Splice[] = []
  for (let at = 0; at < tags.length; at++) {
    const tag = tags[at]!
    if (!names.has(tag.name) || tag.closing) continue
    const close = findCloseIdx(tags, at, tag.name)
    if (close > 0) at = close
    removals.push({ start: tag.start, end: tags[at]!.end, text: "" })
  }
  return applySplices(xml, removals)
}
