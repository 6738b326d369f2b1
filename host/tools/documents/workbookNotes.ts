import { attribute, elementsOf, type OfficeParts, wordsIn } from "../../office/officeParts.ts"
import { xmlDecode } from "../../office/xml.ts"

export interface Note {
  /** The name of its cell, such as "B4". */
  readonly cell: string
  readonly author: string
  readonly text: string
}

/** What people have noted on the cells of a sheet. */
export function notesOn(parts: OfficeParts, sheet: string): Note[] {
  const targets = parts.targetsOf(sheet)
  const partOf = (kind: string) => parts.read(targets.get(kind) ?? "")
  const comments = partOf("comments")
  const authors = elementsOf(comments, "author").map(({ content }) => xmlDecode(content))
  const notes = elementsOf(comments, "comment").map(({ tag, content }) => {
    const author = authors[Number(attribute(tag, "authorId"))]?.trim() ?? ""
    const text = wordsIn(content)
    // Programs begin the text with the name.
    const isNamed = author && text.startsWith(`${author}:`)
    return { cell: attribute(tag, "ref"), author, text: isNamed ? text.slice(author.length + 1) : text }
  })
  // Newer programs keep conversations in a part of their own, and for older ones a note that says so.
  const people = new Map(
    elementsOf(parts.read(parts.targetsOf("xl/workbook.xml").get("person") ?? ""), "person").map(({ tag }) => [
      attribute(tag, "id"),
      attribute(tag, "displayName"),
    ]),
  )
  const talks = elementsOf(partOf("threadedComment"), "threadedComment").map(({ tag, content }) => ({
    cell: attribute(tag, "ref"),
    author: people.get(attribute(tag, "personId")) ?? "",
    text: xmlDecode(elementsOf(content, "text")[0]?.content ?? ""),
  }))
  return [...notes.filter(({ author }) => !author.startsWith("tc=")), ...talks].filter(({ text }) => text.trim())
}
