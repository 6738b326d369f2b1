const PLACES = 4096

/** The last three letters up to this one. Earlier ones leave by the upper end. */
const rowUpTo = (row: number, text: string, at: number): number => (row << 11) ^ text.charCodeAt(at)

/** Of three letters in a row. Others may have the same one. */
const placeOf = (row: number): number => Math.imul(row, 0x9e3779b1) >>> 20

/** Which letters stand in a row in a text, a bit for each place. */
export function letterRows(text: string): Uint32Array {
  const rows = new Uint32Array(PLACES / 32)
  let row = rowUpTo(rowUpTo(0, text, 0), text, 1)
  for (let at = 2; at < text.length; at++) {
    row = rowUpTo(row, text, at)
    const place = placeOf(row)
    rows[place >>> 5]! |= 1 << (place & 31)
  }
  return rows
}

/** Whether the text may hold a word. Most texts do not, and this is seen far sooner than by going through them. */
export function mayHold(rows: Uint32Array, word: string): boolean {
  let row = rowUpTo(rowUpTo(0, word, 0), word, 1)
  for (let at = 2; at < word.length; at++) {
    row = rowUpTo(row, word, at)
    const place = placeOf(row)
    if ((rows[place >>> 5]! & (1 << (place & 31))) === 0) return false
  }
  return true
}
