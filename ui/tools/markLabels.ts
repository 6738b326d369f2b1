import { asText, type JsonRecord, recordOf } from "../../common/json.ts"

/** What is known of the numbered controls of a picture, each by its number. */
interface MarkFacts {
  readonly _marks: JsonRecord
  readonly _textFields: JsonRecord
}

/** Of the newest picture, for each chat's page and screens. */
const factsByPlace = new Map<string, MarkFacts>()

export const browserPlace = (chatId: string): string => `page ${chatId}`
export const desktopPlace = (where: unknown, chatId = ""): string =>
  `screen ${chatId} ${asText(where).trim() || "screen"}`

/** The types of text fields on web pages, on Linux and on Windows. */
const TEXT_FIELD = /^(?:edit|email|entry|number|password|password text|search|tel|text|textarea|url)$/i

/** An answer without marks leaves the earlier ones valid. */
export function rememberMarks(place: string, marks: unknown): void {
  if (!Array.isArray(marks)) return
  const controls = marks.map(recordOf)
  const byNumber = (factOf: (control: JsonRecord) => unknown) =>
    Object.fromEntries(controls.map((control) => [asText(control.n), factOf(control)]))
  factsByPlace.set(place, {
    _marks: byNumber(({ text, name }) => asText(text) || asText(name)),
    _textFields: byNumber(({ type }) => TEXT_FIELD.test(asText(type))),
  })
}

export const markFactsAt = (place: string): MarkFacts => factsByPlace.get(place) ?? { _marks: {}, _textFields: {} }
