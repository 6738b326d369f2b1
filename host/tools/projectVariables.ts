import type { Dirent } from "node:fs"
import { readdir } from "node:fs/promises"
import { basename, dirname, join } from "node:path"
import { mapWithConcurrency } from "../../common/mapWithConcurrency.ts"
import { parseDotEnv } from "../credentials/keys/dotEnv.ts"
import { isAddressName, isBeside, isKeyName } from "../credentials/names.ts"
import { mustAnswer } from "../files/answering.ts"
import { pathFrom } from "../files/guards.ts"
import { WorkingFolder } from "../files/workingFolder.ts"
import { withTimeLimit } from "../timeLimit.ts"
import { filledInBy, withoutTexts } from "./commandText.ts"
import { savedKeys } from "./env.ts"
import { namesKey } from "./ownKeys.ts"
import { isTestRun } from "./testRuns.ts"

// What a project's own `.env` files set is theirs to say, all of it: a key alone would go to another service than the
// address beside it says. Programs read those files only for what their environment lacks, and test runners replace
// nothing that is there: with saved values they would empty the real database.

/** A saved variable that a command does not get. */
export interface LeftVariable {
  readonly name: string
  readonly reason: string
}

/** `NODE_ENV` and the like say how one project runs, and hold for no other. */
const MODE_NAME = /^(?:NODE|APP|RAILS|RACK|FLASK|DJANGO|MIX)_ENV$/
const LEFT_IN_TESTS = "left out, so that tests change no real data"
const isApiKeyName = (name: string) => isKeyName(name) && !/pass|pwd/i.test(name)

export async function leftToProject(command: string, place: string): Promise<readonly LeftVariable[]> {
  const all = Object.keys(savedKeys())
  // Tests empty the database that they are led to, also in a project without such files.
  if (isTestRun(command)) {
    const left = all.filter((name) => !setsTo(name, command))
    const empty = left.find((name) => asksFor(name, command) && !new RegExp(`\\b${name}=`).test(command))
    if (empty) throw new Error(noValueIn(empty))
    return left.map((name) => ({ name, reason: LEFT_IN_TESTS }))
  }
  const saved = all.filter((name) => !asksFor(name, command))
  if (saved.length === 0) return []
  if (WRITES_ENV_FILE.test(withoutTexts(command)))
    return saved.map((name) => ({ name, reason: "left out, as the command writes a .env file" }))
  const { folders, isWhole } = await foldersAround(command, place)
  const set = folders.flatMap(({ variables }) => variables)
  return saved.flatMap((name) => {
    // No key must go to the address that belongs to another one.
    const beside = set.filter(([other]) => isBeside(name, other))
    const isOther =
      beside.some(([other]) => isKeyName(other)) && (!isKeyName(name) || beside.some(([other]) => isAddressName(other)))
    const [, file] = set.find(([other]) => other === name) ?? (isOther ? beside[0]! : [])
    // Nearly every command is to have its keys, so in doubt only those that come with settings are left.
    const mayBeSet = !isWhole && saved.some((other) => !isKeyName(other) && isBeside(name, other))
    const reason = file ? `left to ${file}` : "left out, as not all folders could be searched for .env files"
    return file || mayBeSet || MODE_NAME.test(name) ? [{ name, reason }] : []
  })
}

/** As `$NAME`, `%NAME%` or `printenv NAME`. What programs are to read says nothing: they may load the project's file. */
const asksFor = (name: string, command: string): boolean =>
  new RegExp(`(?:\\$\\{?[#!]?|%|\\bprintenv\\s+)${name}\\b`).test(filledInBy(command))

const WRITES_ENV_FILE = /(?:>|\b(?:cp|mv|ln|tee)\s)[^\n;&|]*(?<!\w)\.env\b/

/** As `NAME="$NAME"`. */
const setsTo = (name: string, command: string): boolean =>
  new RegExp(`\\b${name}=["']?(?:\\$\\{?|%)${name}\\b(?!:)`).test(command)

const noValueIn = (name: string): string =>
  `Nothing was run: tests get no saved values, so that they change no real data, and $${name} would be empty. Run the tests in a command of their own; one that needs the value gets it by ${name}="$${name}" before the program.`

/** How programs say that a key is missing or wrong. */
const REFUSED =
  /\b40[13]\b|unauthori[sz]ed|(?:api|access|secret)[ _-]?key|invalid_auth|not_authed|credentials|authenticat/i

/** Tells a model why its program may miss a variable. "" when nothing says that it does. */
export function noteOnLeft(left: readonly LeftVariable[], output: string, exitCode = 0): string {
  const missed = left.filter(({ name }) => !MODE_NAME.test(name))
  const named = missed
    .filter(({ name }) => new RegExp(`(?<!env:)\\b${name}\\b`).test(output))
    // What shows its value or a reference, such as the file, does not miss it.
    .filter(({ name }) => !new RegExp(`\\b${name}=`).test(output))
  // A search that finds nothing ends with 1 as well.
  const hasFailed = exitCode > 1 || (exitCode === 1 && output !== "")
  const related = missed.filter(({ name }) => named.some((one) => isBeside(name, one.name)))
  const keys = missed.filter(({ name }) => isApiKeyName(name))
  // Whoever gives a test the real database loses what is in it.
  const isShown = ({ name, reason }: LeftVariable) => reason !== LEFT_IN_TESTS || isApiKeyName(name)
  const [first, ...others] = [...new Set([...named, ...related, ...keys, ...missed])].filter(isShown)
  const mayMiss = REFUSED.test(output) || (hasFailed && first?.reason !== LEFT_IN_TESTS)
  if (!first || !(mayMiss || named.some(({ name }) => isKeyName(name)))) return ""
  const names = [first, ...others.slice(0, 2)].map(({ name }) => name).join(", ") + (others.length > 2 ? ", …" : "")
  return `[${names}: ${first.reason}. For the saved values, set all that belong together before the program, as in ${first.name}="$${first.name}".]`
}

const READING_MS = 1000
/** The command needs its own folder as well, so a disk that has to wake up is waited for. */
const READING_OWN_MS = 20_000
const LEVELS_BELOW = 4
/** So many side by side hold data. */
const MOST_PARTS = 200

interface Folder {
  readonly names: ReadonlySet<string>
  /** Those that may belong to a project. */
  readonly parts: readonly string[]
  /** Each with the file that sets it. */
  readonly variables: readonly (readonly [string, string])[]
}

/** Loaders look in a program's folder and above it, and a command may go to any part of a project. */
async function foldersAround(command: string, place: string) {
  const found = new Map<string, Folder>()
  let isWhole = true
  const enter = async (paths: Iterable<string>, until: number) => {
    const fresh = [...new Set(paths)].filter((path) => !found.has(path))
    const read = async (path: string) => Date.now() < until && found.set(path, await readFolder(path))
    // One that does not answer leaves time for what lies below the others.
    await withTimeLimit(mapWithConcurrency(fresh, 8, read), (until - Date.now()) / 2, "").catch(() => {})
    isWhole &&= fresh.every((path) => found.has(path))
  }
  await enter(withParents(place), Date.now() + READING_OWN_MS)
  const until = Date.now() + READING_MS
  const named = pathsIn(command, place)
  const way = [...new Set(named.flatMap(withParents))]
  // Down from the top, as most words are no paths.
  const isThere = (path: string) => dirname(path) === path || found.get(dirname(path))?.names.has(basename(path))
  const next = () => way.filter((path) => !found.has(path) && isThere(path))
  for (let paths = next(); isWhole && paths.length > 0; paths = next()) await enter(paths, until)
  let level = [place, ...named]
  for (let depth = 0; depth < LEVELS_BELOW; depth++) {
    level = level.flatMap((path) => found.get(path)?.parts ?? [])
    await enter(level, until)
  }
  return { folders: [...found.values()], isWhole }
}

/** A folder that does not answer holds one thread, however often it is asked. */
const reading = new Map<string, Promise<Folder>>()

function readFolder(path: string): Promise<Folder> {
  const folder = reading.get(path) ?? openFolder(path).finally(() => reading.delete(path))
  reading.set(path, folder)
  return folder
}

const ENV_FILE = /^(?:\.(?:flask)?env(?:rc|[.-][\w.-]+)?|[\w.-]+\.env)$/
const COPY = /(?:^|[.-])(?:example|sample|te?mpl|dist|default|bak|backup|old|orig|copy)/

/** Without anything in it when it is none, or closed to the command as well. */
async function openFolder(path: string): Promise<Folder> {
  const entries = await readdir(path, { withFileTypes: true }).catch((): Dirent[] => [])
  const names = new Set(entries.map(({ name }) => name))
  const parts = entries.filter((entry) => entry.isDirectory() && !/^\.|^node_modules$/.test(entry.name))
  const isData = parts.length > MOST_PARTS || names.has("pyvenv.cfg")
  const files = [...names].filter((name) => ENV_FILE.test(name) && !COPY.test(name)).map((name) => join(path, name))
  const variables = files.map(async (file) => {
    await mustAnswer(file) // It may be a link to another drive.
    const text = await new WorkingFolder(path, true).readFile(file).catch(() => "")
    const lines = parseDotEnv(String(text)).filter(({ value }) => value && !namesKey(value))
    return lines.map(({ name }) => [name, file] as const)
  })
  return {
    names,
    parts: isData ? [] : parts.map(({ name }) => join(path, name)),
    variables: (await Promise.all(variables)).flat(),
  }
}

const withParents = (path: string): readonly string[] =>
  dirname(path) === path ? [path] : [path, ...withParents(dirname(path))]

/** Whatever may be one, in quotes or without. What the shell fills in can be any folder there. */
function pathsIn(command: string, place: string): readonly string[] {
  const words = command
    .replace(/\$HOME\b|\$\{HOME\}/g, "~")
    .split(/["'`\n]/)
    .flatMap((text) => [text, ...(text.match(/(?:\\ |[^\s;&|()<>=])+/g) ?? [])])
    .filter((word) => word.length <= 1000) // A longer one is code.
    .map((word) => pathFrom(place, word.replaceAll("\\ ", " ").replace(/(?<![^/])[^/]*?[*?[{$].*/, "")))
  return [...new Set(words)].filter((path) => dirname(path) !== path)
}
