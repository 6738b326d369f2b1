/** Behind a name these letters belong to a longer one, and so does a point with more behind it: "notes.md.bak". */
const GOES_ON = /^(?:[\p{L}\p{N}_+@%~-]|\.[\p{L}\p{N}]|\\ )/u
const IS_WITHIN = /[\p{L}\p{N}_.~\\/-]$/u

/** The text of a command without these files and folders, and without what lies in the folders. */
export const withoutPlaces = (command: string, places: readonly string[]): string =>
  places.reduce(
    (rest, place) =>
      rest.replace(written(place), (found, index: number) => {
        const [before, after] = [rest.slice(0, index), rest.slice(index + found.length)]
        // In quotes a blank belongs to the name.
        const isLonger = GOES_ON.test(after) || (/["']$/.test(before) && after.startsWith(" "))
        return isLonger || IS_WITHIN.test(before) ? found : "."
      }),
    command,
  )

/** Each way in which a command may write a path. */
function written(path: string): RegExp {
  const names = path.replace(/[\\/]+$/, "").split(/[\\/]+/)
  const patterns = names.map((name) =>
    name === "~"
      ? String.raw`(?:~|\$HOME|\$\{HOME\})`
      : name.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&").replace(/ /g, "\\\\? "),
  )
  // All places lie in the root, and so many commands name one.
  if (!patterns.join("")) return /(?!)/g
  return new RegExp(patterns.join(String.raw`[\\/]+`), /^(?:[a-z]:|\\\\)/i.test(path) ? "gi" : "g")
}

/** The path, and the same from the home folder on. */
export function waysToWrite(path: string, home: string): readonly string[] {
  const isInHome = path === home || /^[\\/]/.test(path.slice(home.length))
  return path.startsWith(home) && isInHome ? [path, `~${path.slice(home.length)}`] : [path]
}
