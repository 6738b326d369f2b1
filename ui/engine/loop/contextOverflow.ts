const OVERFLOW =
  /context length|context window|maximum context|too many tokens|prompt is too long|reduce the length|context_length_exceeded|exceeds? the .*context/i

/** Whether a provider has refused a request because the conversation does not fit into the model. */
export const isContextOverflow = (message: string) => OVERFLOW.test(message)
