/** `[[target#heading|alias]]`; the heading and the alias may be missing. */
export const WIKILINK_RE = /\[\[([^\]|#]+)(?:#[^\]|]+)?(?:\|[^\]]+)?\]\]/g

/** The same links with the heading and its "#", and the alias and its "|", as groups of their own, for rewriting. */
export const WIKILINK_PARTS_RE = /\[\[([^\]|#]+)(#[^\]|]+)?(\|[^\]]+)?\]\]/g

/** The notes that a text points at, each once whatever its letter case; the first form written wins. */
export function extractWikiLinks(text: string): string[] {
  const targets = new Map<string, string>()
  for (const [, rawTarget = ""] of text.matchAll(WIKILINK_RE)) {
    const target = rawTarget.trim()
    const key = target.toLowerCase()
    if (target && !targets.has(key)) targets.set(key, target)
  }
  return [...targets.values()]
}
