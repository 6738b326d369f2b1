/** The answers keep the order of the items; at most `limit` are worked on at a time. One failure fails the whole. */
export async function mapWithConcurrency<Item, Answer>(
  items: readonly Item[],
  limit: number,
  map: (item: Item, index: number) => Promise<Answer>,
): Promise<readonly Answer[]> {
  const answers: Answer[] = []
  let next = 0
  const work = async () => {
    while (next < items.length) {
      const index = next++
      answers[index] = await map(items[index]!, index)
    }
  }
  await Promise.all(Array.from({ length: Math.min(limit, items.length) }, work))
  return answers
}
