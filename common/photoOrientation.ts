const ORIENTATION = 0x0112

/**
 * How a camera was held, by the number that it notes for it; 1 is upright. The notes are a list of entries of twelve
 * bytes, in either byte order.
 */
export function orientationIn(notes: Uint8Array): number | undefined {
  const view = new DataView(notes.buffer, notes.byteOffset, notes.byteLength)
  const isLittle = notes[0] === 0x49 // "II"
  const short = (at: number) => (at + 2 > notes.length ? 0 : view.getUint16(at, isLittle))
  // The list begins within the first bytes in every file that a camera makes.
  const start = short(isLittle ? 4 : 6)
  for (let entry = 0; entry < short(start); entry++) {
    const at = start + 2 + entry * 12
    if (short(at) === ORIENTATION) return short(at + 8)
  }
  return undefined
}
