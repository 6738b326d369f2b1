/**
 * Whether a path, read from a folder, stays inside that folder. Only the texts are compared, so links are not seen.
 * A folder with a drive letter or a network share makes it a matter of Windows paths.
 */
export function staysInside(folder: string, path: string): boolean {
  if (path.startsWith("~")) return false
  const windows = isWindows(folder)
  const inside = segments(folder, windows)
  const target = isAbsolute(path, windows) ? segments(path, windows) : segments(`${folder}/${path}`, windows)
  return inside.every((segment, index) => target[index] === segment)
}

/** Whether a path, read from a folder, is that of the file at the place. */
export function leadsTo(place: string, folder: string, path: string): boolean {
  const target = isAbsolute(path, isWindows(place)) ? path : `${folder}/${path}`
  return staysInside(place, target) && staysInside(target, place)
}

/** Whether a path may lead out of whatever folder it is read from. A drive letter does so even without a slash behind it. */
export function leavesFolder(path: string): boolean {
  return /^(?:[a-z]:|[\\/~])/i.test(path) || path.split(/[\\/]/).includes("..")
}

const isWindows = (folder: string): boolean => /^(?:[a-z]:|\\\\)/i.test(folder)

const isAbsolute = (path: string, windows: boolean): boolean =>
  windows ? /^(?:[a-z]:|[\\/])/i.test(path) : path.startsWith("/")

function segments(path: string, windows: boolean): readonly string[] {
  const found: string[] = []
  for (const segment of windows ? path.toLowerCase().split(/[\\/]/) : path.split("/")) {
    if (segment === "..") found.pop()
    else if (segment !== "" && segment !== ".") found.push(segment)
  }
  return found
}
