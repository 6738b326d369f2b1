/** A text as a part of a pattern, in which all its signs mean themselves. */
export const escapePattern = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&")
