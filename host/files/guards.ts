import { lstatSync, realpathSync } from "node:fs"
import { lstat, realpath } from "node:fs/promises"
import { homedir } from "node:os"
import { basename, dirname, extname, isAbsolute, join, relative, resolve } from "node:path"
import { mustAnswer } from "./answering.ts"

/** The absolute path that a tool is given, read from the working folder. Says nothing about links on the way. */
export function pathFrom(root: string, path: string | undefined): string {
  const given = path ?? ""
  return resolve(root, /^~(?=[\\/]|$)/.test(given) ? join(homedir(), given.slice(1)) : given)
}

/** The same, but throws when the path leads out of the working folder, be it by its text or by a link on the way. */
export async function safe(root: string, path: string | undefined): Promise<string> {
  const target = pathFrom(root, path)
  await mustAnswer(root, target)
  if (!insideRoot(root, target) || !insideRoot(await realPlace(root), await realPlace(target)))
    throw escapes(path ?? "")
  return target
}

/** Has the system's code for too many links, so that it can be told from other failures. */
export const escapes = (path: string): Error =>
  Object.assign(new Error(`Path escapes project root: ${path}`), { code: "ELOOP" })

export function insideRoot(root: string, path: string): boolean {
  const way = relative(root, path)
  return !way.startsWith("..") && !isAbsolute(way)
}

/**
 * Where a path leads once all links on it are followed, also when its end does not exist yet. A link that leads nowhere
 * throws, because whoever writes through it decides what it becomes.
 */
export async function realPlace(path: string): Promise<string> {
  try {
    return await realpath(path)
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if ((code !== "ENOENT" && code !== "ENOTDIR") || dirname(path) === path) throw error
    if (await isLink(path)) throw escapes(path)
    return join(await realPlace(dirname(path)), basename(path))
  }
}

/** The same for threads. In the host itself a drive that does not answer would hold up everything. */
export function realPlaceInThread(path: string): string {
  try {
    return realpathSync.native(path)
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if ((code !== "ENOENT" && code !== "ENOTDIR") || dirname(path) === path) throw error
    if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) throw escapes(path)
    return join(realPlaceInThread(dirname(path)), basename(path))
  }
}

async function isLink(path: string): Promise<boolean> {
  try {
    return (await lstat(path)).isSymbolicLink()
  } catch {
    // There is nothing, or nothing can be, since a file stands in the place of its folder.
    return false
  }
}

export function requireExt(path: string, extension: string, tool: string): string {
  if (extname(path).toLowerCase() === extension) return path
  throw new Error(`${tool} needs a \`path\` ending in ${extension} (got "${basename(path)}").`)
}
