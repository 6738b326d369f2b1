import { lstat } from "node:fs/promises"
import type { Secret } from "../credentials/hiddenText.ts"
import { whileAnswering } from "../files/answering.ts"
import { pathFrom } from "../files/guards.ts"

/**
 * Files and folders may be called like a saved value, and a model then reads a reference in their names. The path that it
 * means; a reference stays where nothing has such a name.
 */
export async function pathOnDisk(root: string, path: string, secrets: readonly Secret[]): Promise<string> {
  let found = ""
  for (const name of path.split(/(?<=[\\/])/)) {
    const meant = secrets
      .filter(({ reference }) => name.includes(reference))
      .map(({ value, reference }) => found + name.replaceAll(reference, () => value))
    const isThere = await Promise.all(meant.map((one) => exists(pathFrom(root, one))))
    found = meant[isThere.indexOf(true)] ?? found + name
  }
  return found
}

const exists = (path: string): Promise<boolean> =>
  whileAnswering([path], () =>
    lstat(path).then(
      () => true,
      () => false,
    ),
  )
