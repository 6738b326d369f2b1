const FENCED_PIECE = /(```[\s\S]*?```|~~~[\s\S]*?~~~)/

/** Changes a text outside its closed code fences. */
export function changeProse(text: string, change: (prose: string) => string): string {
  return text
    .split(FENCED_PIECE)
    .map((piece, index) => (index % 2 ? piece : change(piece)))
    .join("")
}

export const collapseBlankLines = (text: string) => text.replace(/\n{3,}/g, "\n\n")
