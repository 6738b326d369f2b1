/** How many rows of these lengths there is room for, from the first one on, which is always shown. */
export function countWithin(room: number, lengths: readonly number[]): number {
  let left = room
  const cut = lengths.findIndex((length) => {
    left -= length
    return left < 0
  })
  return cut < 0 ? lengths.length : Math.max(1, cut)
}
