import { withoutMiddle } from "../withoutMiddle.ts"

const SHOWN_CHARS = 4_000

/** What people see of a tool's answer when they unfold its row. Its last lines often hold the result. */
export const shownOutput = (answer: string): string => withoutMiddle(answer, SHOWN_CHARS)
