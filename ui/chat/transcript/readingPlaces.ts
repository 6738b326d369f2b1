const NEAR_END_PX = 80

/** Whoever is so near to the end reads what comes. */
export const isNearEnd = ({ scrollHeight, scrollTop, clientHeight }: HTMLElement): boolean =>
  scrollHeight - scrollTop - clientHeight < NEAR_END_PX

/** The message at the top of the view, and how many of its pixels lie above it. */
export interface ReadingPlace {
  readonly messageId: string
  readonly offset: number
}

/** Where the user has left off in each chat. None for a chat that was left at its end. */
export const readingPlaces = new Map<string, ReadingPlace>()

export function noteReadingPlace(chatId: string, list: HTMLElement): void {
  const row = isNearEnd(list)
    ? undefined
    : rowsOf(list).find((row) => topOf(row, list) + row.offsetHeight > list.scrollTop)
  if (row) readingPlaces.set(chatId, { messageId: row.dataset.message!, offset: list.scrollTop - topOf(row, list) })
  else readingPlaces.delete(chatId)
}

export function goToPlace(list: HTMLElement, { messageId, offset }: ReadingPlace): void {
  const row = rowsOf(list).find(({ dataset }) => dataset.message === messageId)
  if (row) list.scrollTop = topOf(row, list) + offset
}

/** The messages that are drawn. */
export const rowsOf = (list: HTMLElement) => [...list.querySelectorAll<HTMLElement>("[data-message]")]

const topOf = (row: HTMLElement, list: HTMLElement) => row.offsetTop - (row.offsetParent === list ? 0 : list.offsetTop)
