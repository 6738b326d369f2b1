import type { Dirent } from "node:fs"
import { readdir } from "node:fs/promises"
import { dirname, join } from "node:path"
import { mapWithConcurrency } from "../../common/mapWithConcurrency.ts"
import { type EnvLine, parseDotEnv } from "../credentials/keys/dotEnv.ts"
import { namesSecret } from "../credentials/worthRedacting.ts"
import { mustAnswer, whileAnswering } from "../files/answering.ts"
import { insideRoot, pathFrom } from "../files/guards.ts"
import { WorkingFolder } from "../files/workingFolder.ts"
import { withTimeLimit } from "../timeLimit.ts"
import { savedKeys } from "./env.ts"
import { namesKey } from "./ownKeys.ts"

// What a project's own `.env` files set is theirs to say. Programs read them only for what their environment lacks, and
// test runners replace nothing that is there: with a saved value they would empty the real database.

/** A saved variable that a command does not get. */
export interface LeftVariable {
  readonly name: string
  /** It is a key, and the files hold another one. */
  readonly isOtherKey: boolean
}

/** `NODE_ENV` and the like say how one project runs, and hold for no other. */
const MODE_NAME = /^[A-Z]+_ENV$/

export async function leftToProject(command: string, place: string): Promise<readonly LeftVariable[]> {
  const saved = Object.entries(savedKeys()).filter(([name]) => !asksFor(name, command))
  if (saved.length === 0) return []
  const lines = (await projectLines(command, place)).filter(({ value }) => value && !namesKey(value))
  return saved.flatMap(([name, value]) => {
    const own = lines.filter((line) => line.name === name)
    const isOther = own.some((line) => line.value !== value)
    // The same key works on the same things, whoever sets it.
    const isKey = namesSecret(name)
    const isLeft = isOther || (own.length > 0 && !isKey) || MODE_NAME.test(name)
    return isLeft ? [{ name, isOtherKey: isKey && isOther }] : []
  })
}

/** As `$NAME`, `%NAME%`, `process.env.NAME`, `os.environ.get("NAME")` or `printenv NAME`. */
const asksFor = (name: string, command: string): boolean =>
  new RegExp(`(?:\\$\\{?|%|env(?:iron)?\\W{1,3}(?:(?:get|fetch)\\W{1,2})?)${name}\\b`, "i").test(command)

/** Tells a model why its program misses a variable. "" when nothing says that it does. */
export function noteOnLeft(left: readonly LeftVariable[], output: string, hasFailed: boolean): string {
  const names = left
    .filter(({ name, isOtherKey }) => (hasFailed && isOtherKey) || new RegExp(`(?<!env:)\\b${name}\\b`).test(output))
    // What shows its value or a reference, such as the file, does not miss it.
    .filter(({ name }) => !new RegExp(`\\b${name}=`).test(output))
    .map(({ name }) => name)
  if (names.length === 0) return ""
  const shown = names.slice(0, 3).join(", ") + (names.length > 3 ? ", …" : "")
  return `[${shown}: left to the project's own .env files. A command that names $${names[0]} is given the saved value.]`
}

const READING_MS = 1000
/** The command needs its own folder as well, so a disk that has to wake up is waited for. */
const READING_OWN_MS = 20_000

interface Folder {
  readonly path: string
  /** Of its `.env` files. */
  readonly lines: readonly EnvLine[]
  readonly folders: readonly string[]
  readonly isRepository: boolean
}

/**
 * Loaders look in a program's folder and above it. In a repository a command may also go to the parts and tests below;
 * elsewhere other projects lie there.
 */
async function projectLines(command: string, place: string): Promise<readonly EnvLine[]> {
  const enter = (path: string) => whileAnswering([path], () => readFolder(path))
  const own = await readAll(withParents(place), Date.now() + READING_OWN_MS, enter)
  const until = Date.now() + READING_MS
  const starts = placesIn(command, place)
  const named = [...new Set(starts.flatMap(withParents))].filter((path) => !withParents(place).includes(path))
  const around = [...own, ...(await readAll(named, until, enter))]
  const repositories = around.filter(({ isRepository }) => isRepository)
  const lines = around.flatMap((folder) => folder.lines)
  const entered = new Set<string>()
  let level = around.filter(
    ({ path }) => starts.includes(path) && repositories.some((repository) => insideRoot(repository.path, path)),
  )
  while (level.length > 0) {
    for (const { path } of level) entered.add(path)
    const below = new Set(level.flatMap(({ folders }) => folders).filter((path) => !entered.has(path)))
    level = (await readAll([...below], until, readFolder)).filter(({ isRepository }) => !isRepository)
    lines.push(...level.flatMap((folder) => folder.lines))
  }
  return lines
}

/** A folder that takes more than half of the time is passed over. */
async function readAll(paths: readonly string[], until: number, read: typeof readFolder): Promise<readonly Folder[]> {
  const found = await mapWithConcurrency(paths, 16, async (path) => {
    const leftMs = (until - Date.now()) / 2
    return leftMs > 0 ? withTimeLimit(read(path), leftMs, "").catch(() => null) : null
  })
  return found.filter((folder) => folder !== null)
}

/** A folder that does not answer holds one thread, however often it is asked. */
const reading = new Map<string, Promise<Folder | null>>()

function readFolder(path: string): Promise<Folder | null> {
  const folder = reading.get(path) ?? openFolder(path).finally(() => reading.delete(path))
  reading.set(path, folder)
  return folder
}

const ENV_FILE = /^\.env(?:\.[\w-]+)*$/
const COPY = /[.-](?:example|sample|te?mpl|dist|default|bak|backup|old|orig|copy)/

async function openFolder(path: string): Promise<Folder | null> {
  const entries = await readdir(path, { withFileTypes: true }).catch(() => null)
  if (!entries) return null
  const files = entries.filter(({ name }) => ENV_FILE.test(name) && !COPY.test(name))
  const texts = files.map(({ name }) => readText(join(path, name)))
  const isEntered = (entry: Dirent) => entry.isDirectory() && !/^\.|^node_modules$/.test(entry.name)
  return {
    path,
    lines: (await Promise.all(texts)).flatMap((text) => parseDotEnv(String(text))),
    folders: entries.filter(isEntered).map(({ name }) => join(path, name)),
    isRepository: entries.some(({ name }) => name === ".git"),
  }
}

/** It may be a link to another drive. */
const readText = (path: string): Promise<Buffer | string> =>
  mustAnswer(path)
    .then(() => new WorkingFolder(dirname(path), true).readFile(path))
    .catch(() => "")

const withParents = (path: string): readonly string[] =>
  dirname(path) === path ? [path] : [path, ...withParents(dirname(path))]

const MOST_WORDS = 100

/** The folder of the command, and what its words may be paths of. */
function placesIn(command: string, place: string): readonly string[] {
  const words = (command.match(/"[^"]*"|'[^']*'|[^\s"'`;&|()<>=]+/g) ?? [])
    .flatMap((word) => (/^["']/.test(word) ? [word.slice(1, -1), ...word.split(/[\s"'`;&|()<>=]+/)] : word))
    .slice(0, MOST_WORDS)
  const places = new Set([place])
  let from = place
  for (const [index, word] of words.entries()) {
    const path = pathFrom(from, word)
    places.add(path)
    if (words[index - 1] === "cd") from = path
  }
  return [...places]
}
