const MAX_TEXT_CHARS = 200_000
const MOST_BYTES_A_CHAR = 4

/** The beginning of a text file, or null when it is no text. */
export async function readText(file: Blob): Promise<{ readonly text: string; readonly truncated: boolean } | null> {
  const limit = MAX_TEXT_CHARS * MOST_BYTES_A_CHAR
  const bytes = await file.slice(0, limit).arrayBuffer()
  try {
    // As a stream, because the cut may go through a character.
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes, { stream: true })
    if (text.includes("\0")) return null
    return { text: text.slice(0, MAX_TEXT_CHARS), truncated: text.length > MAX_TEXT_CHARS || file.size > limit }
  } catch {
    return null
  }
}
