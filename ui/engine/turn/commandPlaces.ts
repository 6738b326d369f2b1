import { escapePattern } from "../../../common/escapePattern.ts"

/** Behind a name these letters belong to a longer one, and so does a point with more behind it: "notes.md.bak". */
const GOES_ON = /^(?:[\p{L}\p{N}_+@%~-]|\.[\p{L}\p{N}]|\\ )/u
const IS_WITHIN = /[\p{L}\p{N}_.~\\/-]$/u

/** The text of a command without this file or folder, and without what lies in the folder. */
export const withoutPlace = (command: string, place: string): string =>
  command.replace(written(place), (found, index: number) => {
    const [before, after] = [command.slice(0, index), command.slice(index + found.length)]
    // In quotes a blank belongs to the name.
    const isLonger = GOES_ON.test(after) || (/["']$/.test(before) && after.startsWith(" "))
    return isLonger || IS_WITHIN.test(before) ? found : "."
  })

/** Each way in which a command may write a path. */
function written(path: string): RegExp {
  const names = path.replace(/[\\/]+$/, "").split(/[\\/]+/)
  const patterns = names.map((name) => escapePattern(name).replace(/ /g, "\\\\? "))
  // All places lie in the root, and so many commands name one.
  if (!patterns.join("")) return /(?!)/g
  return new RegExp(patterns.join(String.raw`[\\/]+`), /^(?:[a-z]:|\\\\)/i.test(path) ? "gi" : "g")
}

/** A `~` that is a word of its own, or else a text in quotes or of the lines below, where a shell takes none for a folder. */
const LONE_TILDE = /<<-?\s*(["']?)(\w+)\1[\s\S]*?\n\s*\2\b|"[^"]*"|'[^']*'|(?<=^|[\s;|&(<>])~(?=$|[\s;|&)<>])/g

/** The command with the home folder written out. Programs know `~/` in quotes too. */
export const withHome = (command: string, home: string): string =>
  command
    .replace(LONE_TILDE, (found) => (found === "~" ? home : found))
    .replace(/\$HOME\b|\$\{HOME\}|(?<![\w.:~\\/-])~(?=[\\/])/g, () => home)

/** What stands in quotes is one word. */
export const wordsOf = (command: string): readonly string[] =>
  (command.match(/"[^"]*"|'[^']*'|(?:\\.|[^\s"'`;|&<>()=])+/g) ?? []).map((word) =>
    word.replace(/^["']|["']$/g, "").replaceAll("\\ ", " "),
  )
