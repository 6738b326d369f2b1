/** Reported when edits come to nothing because the right to make them is gone. */
export const READ_ONLY_NOW = "You can only read this document now, so your last changes are not saved."

/** Reported once, when the server no longer knows the document for this person. Nothing is exchanged after that. */
export const ACCESS_ENDED = "You no longer have access to this document. What you change here reaches nobody."

/** Why the last exchange has failed, in two words. */
export const problemLabel = (problem: string): string =>
  problem === ACCESS_ENDED ? "Access ended" : problem === READ_ONLY_NOW ? "Changes not saved" : "Reconnecting…"
