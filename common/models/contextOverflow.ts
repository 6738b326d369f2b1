const OVERFLOW =
  /context length|context window|maximum context|too many tokens|prompt is too long|reduce the length|context_length_exceeded|context size has been exceeded|exceeds? .*context|input token count|maximum prompt length|exceeded model token limit|prompt exceeds max length|range of input length/i

/** Whether a provider's words say that the conversation is too long for the model. */
export const isContextOverflow = (message: string): boolean => OVERFLOW.test(message) || isTooHeavy(message)

/** Whether they speak of megabytes, as they do when it holds many pictures. */
export const isTooHeavy = (message: string): boolean =>
  /request exceeds the maximum size|payload size exceeds the limit/i.test(message)

const LIMIT =
  /(?:maximum|(?:context|token) (?:length|size|window|limit))\D{0,40}?(\d[\d,]*)|(\d[\d,]*)(?: tokens?)? maximum/i

/** What a provider says of a conversation that is too long: the tokens that were sent, and those that the model takes. */
export function countedTokens(message: string): { readonly sent: number; readonly limit: number } | null {
  const numberOf = (digits = "") => Number(digits.replaceAll(",", ""))
  const found = LIMIT.exec(message)
  const limit = numberOf(found?.[1] ?? found?.[2])
  const sent = Math.max(...(message.match(/(?<![\w.-])\d[\d,]*/g) ?? []).map(numberOf))
  return limit > 0 && sent > limit ? { sent, limit } : null
}
