import { isAbsolute, relative, resolve } from "node:path"

/** How one gets from a folder to what lies in it. Undefined when it lies elsewhere, or is the folder itself. */
export function pathInside(folder: string, path: string): string | undefined {
  const way = relative(resolve(folder), resolve(path))
  return way !== "" && !way.startsWith("..") && !isAbsolute(way) ? way : undefined
}

export const isInside = (folder: string, path: string): boolean => pathInside(folder, path) !== undefined
