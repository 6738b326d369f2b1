const folded = (text: string) => text.toLowerCase().replaceAll("\\", "/")

/** The end of a folder's path, with as much of it as tells it from the others: "Work/Notes". */
export function folderApart(path: string, others: readonly string[]): string {
  const folders = path.split(/[\\/]/).filter(Boolean)
  const endOf = (count: number) => folders.slice(-count).join("/")
  // Nothing tells it from itself.
  const elsewhere = others.map(folded).filter((other) => other !== folded(path))
  const isOnlyOne = (end: string) => !elsewhere.some((other) => `/${other}`.endsWith(`/${folded(end)}`))
  let count = 2
  while (count < folders.length && !isOnlyOne(endOf(count))) count++
  return endOf(count)
}
