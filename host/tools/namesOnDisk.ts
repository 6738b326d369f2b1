import { lstat, readdir } from "node:fs/promises"
import type { Secret } from "../credentials/hiddenText.ts"
import { whileAnswering } from "../files/answering.ts"
import { pathFrom } from "../files/guards.ts"
import { joined } from "../files/lettersApart.ts"

/**
 * The path that a model means. Files and folders may be called like a saved value, for which it reads a reference, and a
 * Mac gives them names whose letters and blanks only look like those that it writes. What has no such name stays.
 */
export async function pathOnDisk(root: string, path: string, secrets: readonly Secret[]): Promise<string> {
  let found = ""
  for (const name of path.split(/(?<=[\\/])/)) {
    const meant = secrets
      .filter(({ reference }) => name.includes(reference))
      .map(({ value, reference }) => name.replaceAll(reference, () => value))
    const isThere = await Promise.all(meant.map((one) => exists(pathFrom(root, found + one))))
    found += meant[isThere.indexOf(true)] ?? (await nameLike(pathFrom(root, found), name))
  }
  return found
}

/** Whether a path may stand for another one. */
export const mayBeMeant = (path: string): boolean => /[^\x21-\x7e]/.test(path)

async function nameLike(folder: string, name: string): Promise<string> {
  if (!mayBeMeant(name) || (await exists(pathFrom(folder, name)))) return name
  const [, bare = "", slash] = /^(.*?)([\\/]?)$/s.exec(name) ?? []
  const names = await whileAnswering([folder], () => readdir(folder).catch(() => []))
  return (names.find((one) => looks(one) === looks(bare)) ?? bare) + slash
}

const looks = (name: string): string => joined(name).replace(/\p{Zs}/gu, " ")

const exists = (path: string): Promise<boolean> =>
  whileAnswering([path], () =>
    lstat(path).then(
      () => true,
      () => false,
    ),
  )
