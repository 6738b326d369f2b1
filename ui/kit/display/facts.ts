import { FROM_THE_RIGHT } from "../../../common/textDirection.ts"

// Arabic digits are no letters, and yet turn the numbers beside them around.
const ARABIC_DIGIT = /[\u0660-\u0669]/

/** Keeps what runs from the right to itself, as a <bdi> would, for places that take nothing but a text. */
const apart = (text: string): string =>
  FROM_THE_RIGHT.test(text) || ARABIC_DIGIT.test(text) ? `\u2068${text}\u2069` : text

/** What is known of a thing, in one line. */
export const factsLine = (facts: readonly (string | false | null | undefined)[]): string =>
  facts
    .filter((fact) => typeof fact === "string" && fact !== "")
    .map((fact) => apart(fact as string))
    .join(" · ")

/** A moment as the user's computer writes it: the day, or what `parts` name. */
export function dateText(time: number | string | Date, parts?: Intl.DateTimeFormatOptions): string {
  const date = new Date(time)
  return apart(parts ? date.toLocaleString(undefined, parts) : date.toLocaleDateString())
}
