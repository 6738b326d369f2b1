import { asText, type JsonRecord, listOf, recordOf } from "../../common/json.ts"

/** What the numbered controls of the newest picture are called, for each chat's page and screens. */
const labelsByPlace = new Map<string, JsonRecord>()

export const browserPlace = (chatId: string): string => `page ${chatId}`
export const desktopPlace = (where: unknown, chatId = ""): string =>
  `screen ${chatId} ${asText(where).trim() || "screen"}`

/** An answer without marks leaves the earlier ones valid. */
export function rememberMarks(place: string, marks: unknown): void {
  if (!Array.isArray(marks)) return
  const labels = listOf(marks)
    .map(recordOf)
    .map(({ n, text, name }) => [asText(n), asText(text) || asText(name)])
  labelsByPlace.set(place, Object.fromEntries(labels))
}

export const markLabelsAt = (place: string): JsonRecord => labelsByPlace.get(place) ?? {}
