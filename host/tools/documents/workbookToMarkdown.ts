import { attribute, elementsOf, OfficeParts, wordsIn } from "../../office/officeParts.ts"
import { xmlDecode } from "../../office/xml.ts"

/** Each sheet as a table with the names of its rows and columns, since formulas use them. */
export function workbookToMarkdown(document: Uint8Array): string {
  const parts = new OfficeParts(document, "workbook")
  const targets = parts.targetsOf("xl/workbook.xml")
  const workbook = parts.read("xl/workbook.xml")
  const partOf = (kind: string) => parts.read(targets.get(kind) ?? "")
  const book: Book = {
    // Readings of Asian words stand beside them.
    words: elementsOf(partOf("sharedStrings").replace(/<rPh.*?<\/rPh>/gs, ""), "si").map(({ content }) =>
      wordsIn(content),
    ),
    isDate: dateStyles(partOf("styles")),
    firstDay: /date1904="(?:1|true)"/.test(workbook) ? DAYS_TO_1970 - DAYS_TO_1904 : DAYS_TO_1970,
  }
  return elementsOf(workbook, "sheet")
    .map(
      ({ tag }) =>
        `## ${attribute(tag, "name")}\n\n${tableOf(parts.read(targets.get(attribute(tag, "id")) ?? ""), book)}`,
    )
    .join("\n\n")
}

interface Book {
  readonly words: readonly string[]
  /** By the number of a style. */
  readonly isDate: readonly boolean[]
  readonly firstDay: number
}

const DAYS_TO_1970 = 25_569
const DAYS_TO_1904 = 1462

function tableOf(sheet: string, book: Book): string {
  let columns = 0
  const rows = elementsOf(sheet, "row").flatMap(({ tag, content }, index) => {
    const cells: string[] = []
    for (const cell of elementsOf(content, "c")) {
      const shown = shownCell(cell, book)
      const column = columnNumber(attribute(cell.tag, "r")) || cells.length + 1
      if (shown) cells[column - 1] = shown.replaceAll("|", "\\|").replaceAll("\n", "<br>")
    }
    columns = Math.max(columns, cells.length)
    return cells.length > 0
      ? [`| ${[attribute(tag, "r") || index + 1, ...Array.from(cells, (cell) => cell ?? "")].join(" | ")} |`]
      : []
  })
  if (rows.length === 0) return "(empty)"
  const names = Array.from({ length: columns }, (_, index) => columnName(index + 1))
  return [`|  | ${names.join(" | ")} |`, `|${"---|".repeat(columns + 1)}`, ...rows].join("\n")
}

function shownCell({ tag, content }: { tag: string; content: string }, book: Book): string {
  const [value, formula] = ["v", "f"].map((name) => xmlDecode(elementsOf(content, name)[0]?.content ?? "")) as [
    string,
    string,
  ]
  const shown = shownValue(attribute(tag, "t"), value, Number(attribute(tag, "s")), book) || wordsIn(content)
  return formula ? `${shown} (=${formula})`.trim() : shown
}

function shownValue(type: string, value: string, style: number, { words, isDate, firstDay }: Book): string {
  if (type === "s") return words[Number(value)] ?? ""
  if (type === "b") return value === "1" ? "TRUE" : "FALSE"
  const isNumber = value !== "" && (type === "" || type === "n")
  if (!isNumber) return value
  // Programs save what they have calculated with more digits than are right, and no sheet shows them.
  if (!isDate[style]) return /\.\d{12}/.test(value) ? String(Number(Number(value).toPrecision(15))) : value
  const date = new Date(Math.round((Number(value) - firstDay) * 86_400) * 1000)
  if (Number.isNaN(date.getTime())) return value
  const [day, time] = date.toISOString().split(/[T.]/) as [string, string]
  return Number(value) < 1 ? time : time === "00:00:00" ? day : `${day} ${time}`
}

/** The number formats that every workbook has. */
const isCommonDate = (id: number): boolean =>
  (id >= 14 && id <= 22) || (id >= 27 && id <= 36) || (id >= 45 && id <= 58 && id !== 48 && id !== 49)

function dateStyles(styles: string): boolean[] {
  const own = new Map(
    elementsOf(styles, "numFmt").map(({ tag }) => [
      Number(attribute(tag, "numFmtId")),
      // What stands in quotes or brackets are words, colours and lengths of time.
      /[ymdhs]|a{3}/i.test(attribute(tag, "formatCode").replace(/"[^"]*"|\[[^\]]*\]+(?::[mhs]+)*|\\.|General/gi, "")),
    ]),
  )
  return elementsOf(elementsOf(styles, "cellXfs")[0]?.content ?? "", "xf").map(({ tag }) => {
    const id = Number(attribute(tag, "numFmtId"))
    return own.get(id) ?? isCommonDate(id)
  })
}

const columnNumber = (place: string): number =>
  [...place.replace(/\d+$/, "")].reduce((number, letter) => number * 26 + letter.charCodeAt(0) - 64, 0)

const columnName = (number: number): string =>
  number === 0 ? "" : columnName(Math.floor((number - 1) / 26)) + String.fromCharCode(65 + ((number - 1) % 26))
