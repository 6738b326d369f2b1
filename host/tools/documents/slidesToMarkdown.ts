import { attribute, elementsOf, OfficeParts, wordsIn } from "./officeParts.ts"

/** The words of each slide, and what its speaker says. */
export function slidesToMarkdown(document: Uint8Array): string {
  const parts = new OfficeParts(document, "presentation")
  const targets = parts.targetsOf("ppt/presentation.xml")
  return elementsOf(parts.read("ppt/presentation.xml"), "sldId")
    .map(({ tag }, index) => {
      // It has an id of its own beside that of its part.
      const slide = targets.get(attribute(tag.replace(/\sid="[^"]*"/, ""), "id")) ?? ""
      const notes = elementsOf(parts.read(parts.targetsOf(slide).get("notesSlide") ?? ""), "sp")
        .filter(({ content }) => content.includes('type="body"'))
        .flatMap(({ content }) => paragraphsOf(content))
      const said = notes.length > 0 ? [`Notes: ${notes.join("\n")}`] : []
      return [`## Slide ${index + 1}`, ...paragraphsOf(parts.read(slide)), ...said].join("\n\n")
    })
    .join("\n\n")
}

const paragraphsOf = (xml: string): string[] =>
  elementsOf(xml, "p")
    .map(({ content }) => wordsIn(content).trim())
    .filter(Boolean)
