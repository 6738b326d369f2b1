/** A line of warning inside the answer. */
export const warningLine = (text: string) => `\n\n> ⚠️ ${text}\n\n`

export const WARNING_LINES = /\n\n> ⚠️ .*\n\n/g
