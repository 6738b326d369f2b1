const MARK = /\n\n<!-- converted from (.+?), (\w{16})(?:, (\w{16}))? -->\n$/
export const MARK_BYTES = 4096

/** The last line of a text copy: the way to its source, the hash of the text and that of the source. */
export const markIn = (text: string): RegExpExecArray | null =>
  text.endsWith(" -->\n") ? MARK.exec(text.slice(-MARK_BYTES)) : null

/** The way to the document that a text was made of, from the text's folder; undefined for other texts. */
export const sourceOfCopy = (text: string): string | undefined => markIn(text)?.[1]
