const MISWRITTEN = /failed to call a function|tool call validation failed|tool_use_failed|malformed_function_call/i

/** Whether a provider's words say that it did not hand a tool call over, because the model has written it wrongly. */
export const isMiswrittenCall = (message: string): boolean => MISWRITTEN.test(message)

/** What the model reads then. */
export const writeCallAgain = (message: string): string =>
  `Your last tool call did not run: it is not written as its tool wants it (${message.replace(/^Server \d+: /, "").slice(0, 400)}). Nothing was changed. Write the complete call again.`
