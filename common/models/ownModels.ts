/** The models that the application itself asks when nobody has chosen one: their ids in its lists, and their full names. */
export const smallModel = { id: "claude-haiku-4-5", slug: "anthropic/claude-haiku-4.5" }
export const workingModel = { id: "claude-sonnet-5", slug: "anthropic/claude-sonnet-5" }
