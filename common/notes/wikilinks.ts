import { extensionOf, IMAGE_EXTS } from "../fileKinds.ts"

/**
 * `[[target#heading|alias]]`. The heading with its "#" and the alias with its "|" may be missing; in a table the "|" has a
 * backslash before it. No part is endless, or a long row of brackets would be searched to its end from each of them.
 */
export const WIKILINK_RE = /\[\[([^\]|#]{1,500}?)(#[^\]|]{1,500}?)?(\\?\|[^\]]{1,500})?\]\]/g

const CODE = /```[\s\S]*?(?:```|$)|`[^`\n]*`/

/** Replaces what the pattern finds, but for what stands in code: that is no link. */
export function replaceLinks(text: string, pattern: RegExp, replace: (link: string, ...parts: string[]) => string) {
  return text.replace(orCode(pattern), (found: string, code: string | undefined, ...parts: string[]) =>
    code === undefined ? replace(found, ...parts) : found,
  )
}

const orCode = ({ source }: RegExp): RegExp => new RegExp(`(${CODE.source})|${source}`, "g")

/** Notes show pictures by the same marks: `![[harbour.png]]`. */
export const isPictureTarget = (target: string): boolean => IMAGE_EXTS.has(extensionOf(target))

/** The notes that a text points at, each once whatever its letter case; the first form written wins. */
export function extractWikiLinks(text: string): string[] {
  const targets = new Map<string, string>()
  for (const [, , rawTarget = ""] of text.matchAll(orCode(WIKILINK_RE))) {
    const target = rawTarget.trim()
    const key = target.toLowerCase()
    if (target && !isPictureTarget(target) && !targets.has(key)) targets.set(key, target)
  }
  return [...targets.values()]
}
