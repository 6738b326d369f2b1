const last = new Map<string, Promise<unknown>>()

/**
 * Changes one file after the other's change is done: what is read, changed and written back at the same time as another
 * change would undo it.
 */
export async function inTurn<T>(path: string, change: () => Promise<T>): Promise<T> {
  const before = last.get(path)
  const own = (async () => {
    await before?.catch(() => {}) // whoever asked for it hears of its failure
    return change()
  })()
  last.set(path, own)
  try {
    return await own
  } finally {
    if (last.get(path) === own) last.delete(path)
  }
}
