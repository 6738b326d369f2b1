/** A text with the line ends that shared texts have, whatever system it comes from. */
export const withUnixLineEnds = (text: string): string => (text.includes("\r") ? text.replace(/\r\n?/g, "\n") : text)
