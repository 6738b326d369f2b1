const COUNT = 8

/** Does the same for each page, for several at once, because each waits for its content to be unpacked. */
export async function severalAtOnce<T>(pages: readonly number[], read: (page: number) => Promise<T>): Promise<T[]> {
  const answers: T[] = []
  for (let at = 0; at < pages.length; at += COUNT)
    answers.push(...(await Promise.all(pages.slice(at, at + COUNT).map(read))))
  return answers
}
