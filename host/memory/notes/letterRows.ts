const PLACES = 4096

/** For the three letters in a row that end here. Others may have the same one. */
function placeOf(text: string, end: number): number {
  const row = (text.charCodeAt(end - 2) << 20) ^ (text.charCodeAt(end - 1) << 10) ^ text.charCodeAt(end)
  return Math.imul(row, 0x9e3779b1) >>> 20
}

/** Which letters stand in a row in a text, a bit for each place. */
export function letterRows(text: string): Uint32Array {
  const rows = new Uint32Array(PLACES / 32)
  for (let end = 2; end < text.length; end++) {
    const place = placeOf(text, end)
    rows[place >>> 5]! |= 1 << (place & 31)
  }
  return rows
}

/** Whether the text may hold a word. Most texts do not, and this is seen far sooner than by going through them. */
export function mayHold(rows: Uint32Array, word: string): boolean {
  for (let end = 2; end < word.length; end++) {
    const place = placeOf(word, end)
    if ((rows[place >>> 5]! & (1 << (place & 31))) === 0) return false
  }
  return true
}
