import { attribute, elementsOf, wordsIn } from "./officeParts.ts"

/** What stands in one shape of a diagram, and how many shapes are above it. */
export interface DiagramPoint {
  readonly text: string
  readonly depth: number
}

/** The words of an organisation chart or the like, which stand in a part of their own, in the order of its branches. */
export function diagramPoints(part: string): DiagramPoint[] {
  const xml = part.replace(/<(\/?)[\w-]+:/g, "<$1")
  const points = elementsOf(xml, "pt")
  const texts = new Map(
    points.map(({ tag, content }) => {
      const paragraphs = elementsOf(content, "p").map((paragraph) => wordsIn(paragraph.content).trim())
      return [attribute(tag, "modelId"), paragraphs.filter(Boolean).join(" ")]
    }),
  )
  const links = elementsOf(xml, "cxn")
    .filter(({ tag }) => /^(?:parOf)?$/.test(attribute(tag, "type")))
    .map(({ tag }) => ({
      above: attribute(tag, "srcId"),
      id: attribute(tag, "destId"),
      order: attribute(tag, "srcOrd"),
    }))
    .sort((a, b) => Number(a.order) - Number(b.order))
  const read = (id: string, depth: number): DiagramPoint[] => {
    const text = texts.get(id)
    // In a damaged file a branch may lead back to its beginning.
    if (!texts.delete(id)) return []
    const below = links.filter(({ above }) => above === id).flatMap((link) => read(link.id, text ? depth + 1 : depth))
    return text ? [{ text, depth }, ...below] : below
  }
  return points
    .filter(({ tag }) => attribute(tag, "type") === "doc")
    .flatMap(({ tag }) => read(attribute(tag, "modelId"), 0))
}
