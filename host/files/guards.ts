import { lstatSync, realpathSync } from "node:fs"
import { homedir } from "node:os"
import { basename, dirname, extname, isAbsolute, join, relative, resolve } from "node:path"

/**
 * The absolute path that a tool is given, read from the working folder. Unless `allowOutside` is true it throws when the
 * path leads out of that folder, be it by its text or by a link on the way.
 */
export function safe(root: string, path: string | undefined, allowOutside?: boolean): string {
  const given = path ?? ""
  const target = resolve(root, /^~(?=[\\/]|$)/.test(given) ? join(homedir(), given.slice(1)) : given)
  if (allowOutside !== true && !(insideRoot(root, target) && insideRoot(realPlace(root), realPlace(target))))
    throw escapes(given)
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
export function realPlace(path: string): string {
  try {
    return realpathSync.native(path)
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if ((code !== "ENOENT" && code !== "ENOTDIR") || dirname(path) === path) throw error
    if (isLink(path)) throw escapes(path)
    return join(realPlace(dirname(path)), basename(path))
  }
}

function isLink(path: string): boolean {
  try {
    return lstatSync(path).isSymbolicLink()
  } catch {
    // There is nothing, or nothing can be, since a file stands in the place of its folder.
    return false
  }
}

export function requireExt(path: string, extension: string, tool: string): string {
  if (extname(path).toLowerCase() === extension) return path
  throw new Error(`${tool} needs a \`path\` ending in ${extension} (got "${basename(path)}").`)
}
