/**
 * The pages, from 1, that a text such as "1-5, 9, 12-" names in a document of `count` pages; all for an empty text, "*"
 * and "all".
 */
export function parsePages(spec: string | undefined, count: number): number[] {
  const wanted = (spec ?? "").trim()
  if (/^(?:\*|all)?$/i.test(wanted)) return Array.from({ length: count }, (_, index) => index + 1)
  const pages = new Set<number>()
  for (const piece of wanted.split(",")) {
    if (!piece.trim()) continue
    const range = /^(\d+)(?:(\s*-\s*)(\d*))?$/.exec(piece.trim())
    if (!range) throw new Error(`"${piece}" is not a page or range. Use forms like "3", "1-5", "2,4,9" or "10-".`)
    const first = Number(range[1])
    const last = range[2] === undefined ? first : range[3] ? Number(range[3]) : count
    for (let page = Math.max(1, first); page <= Math.min(last, count); page++) pages.add(page)
  }
  if (pages.size === 0) throw new Error(`No pages in this document match "${spec}" (it has ${count}).`)
  return [...pages].sort((a, b) => a - b)
}
