import { readdir, stat } from "node:fs/promises"
import { dirname, join } from "node:path"
import { parseDotEnv } from "../credentials/keys/dotEnv.ts"
import { holdsLogin } from "../credentials/worthRedacting.ts"
import { isFolder } from "../files/answering.ts"
import { pathFrom } from "../files/guards.ts"
import { WorkingFolder } from "../files/workingFolder.ts"
import { savedKeys } from "./env.ts"
import { variablesIn } from "./ownKeys.ts"

/** A saved variable that a command does not get. */
export interface LeftVariable {
  readonly name: string
  readonly reason: string
}

/** What these files set is the project's to say: programs read them only for what their environment lacks. */
const ENV_FILES = [".env", ".env.local", ".env.development"]
/** How one project runs, which holds for no other. */
const MODE_NAME = /^(?:NODE|APP|RAILS|RACK|FLASK|DJANGO|MIX)_ENV$/

/**
 * A command gets every saved variable that it names as `$NAME`. Of the others it does not get what the files of its
 * project set, nor addresses with a login, as these lead to data that tests empty. `root` is the working folder.
 */
export async function leftToProject(command: string, place: string, root: string): Promise<readonly LeftVariable[]> {
  const saved = Object.entries(savedKeys()).filter(([name]) => !new RegExp(`(?:\\$\\{?|%)${name}\\b`).test(command))
  if (saved.length === 0) return []
  const files = await filesThatSet([place, ...(await foldersIn(command, place))], root)
  return saved.flatMap(([name, value = ""]) => {
    const file = files.get(name)
    if (file) return [{ name, reason: `left to ${file}` }]
    if (MODE_NAME.test(name)) return [{ name, reason: "says how another project runs" }]
    return holdsLogin(value) ? [{ name, reason: "leads to real data, which tests would change" }] : []
  })
}

/** Tells a model that its program may have failed for want of a variable. "" when the output names none of them. */
export function noteOnLeft(left: readonly LeftVariable[], output: string): string {
  const missed = left.filter(({ name }) => new RegExp(`(?<!\\{\\{env:)\\b${name}\\b`).test(output))
  // Whoever reads JSON reads all of it.
  if (missed.length === 0 || /^\s*[[{]/.test(output)) return ""
  const reasons = missed.map(({ name, reason }) => `${name} (${reason})`).join(", ")
  return `[Saved, but not given to this command: ${reasons}. It gets what it names, as in ${missed[0]!.name}="$${missed[0]!.name}" before the program.]`
}

/** Each variable with the file that sets it. */
async function filesThatSet(folders: readonly string[], root: string): Promise<ReadonlyMap<string, string>> {
  const all = await Promise.all(folders.map((folder) => upToTop(folder, root)))
  const files = [...new Set(all.flat())].flatMap((folder) => ENV_FILES.map((name) => join(folder, name)))
  const set = files.map(async (file) => {
    const text = await new WorkingFolder(dirname(file), true).readFile(file).catch(() => "")
    // An empty line waits to be filled in, as in a copy of the project's example file.
    const lines = parseDotEnv(String(text)).filter(({ value }) => value && variablesIn(value).length === 0)
    return lines.map(({ name }) => [name, file] as const)
  })
  return new Map((await Promise.all(set)).flat())
}

/** The folder and those above it, up to the top of its repository, or else to the working folder. */
async function upToTop(folder: string, root: string): Promise<readonly string[]> {
  const above = withParents(folder)
  const isRepository = await Promise.all(above.map((path) => stat(join(path, ".git")).then(Boolean, () => false)))
  const top = isRepository.includes(true) ? isRepository.indexOf(true) : above.indexOf(root)
  return above.slice(0, Math.max(top, 0) + 1)
}

const withParents = (path: string): readonly string[] =>
  dirname(path) === path ? [path] : [path, ...withParents(dirname(path))]

/** Those that a command names, in quotes or without. Most of its words are none, and it may hold a whole document. */
async function foldersIn(command: string, place: string): Promise<readonly string[]> {
  const names = new Set(await readdir(place).catch(() => []))
  const quoted = Array.from(command.matchAll(/"([^"\n]+)"|'([^'\n]+)'/g), ([, double, single]) => double ?? single!)
  const words = [...quoted, ...command.split(/[\s;&|()<>="'`]+/)]
  const paths = words
    .filter((word) => /^(?:\/|~|\.\.|[A-Z]:)/i.test(word) || names.has(word.replace(/^\.\//, "").split(/[\\/]/, 1)[0]!))
    .map((word) => pathFrom(place, word))
  const folders = [...new Set(paths)].map(async (path) => ((await isFolder(path).catch(() => false)) ? [path] : []))
  return (await Promise.all(folders)).flat()
}
