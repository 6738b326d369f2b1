const OVERFLOW =
  /context length|context window|maximum context|too many tokens|prompt is too long|reduce the length|context_length_exceeded|exceeds? the .*context/i

/** Whether a provider's words say that the conversation is too long for the model. */
export const isContextOverflow = (message: string): boolean => OVERFLOW.test(message)
