import { delimiter, dirname, join } from "node:path"
import { recordOf, textOf } from "../../common/json.ts"
import { isFolder } from "../files/answering.ts"
import { readJson } from "../files/jsonFile.ts"
import type { Host } from "../host.ts"
import { runProgram } from "./runProgram.ts"

/**
 * Folders in which users' programs are, though an application that was started from the desktop does not search them.
 * Computed afresh, so that a tool installed meanwhile is found.
 */
async function extraPathDirs(host: Host): Promise<string[]> {
  const home = host.shell.paths.home()
  const common = [".local/bin", ".codex/bin", ".bun/bin", "bin", "google-cloud-sdk/bin"].map((dir) => join(home, dir))
  const system = host.shell.life.platform === "win32" ? windowsFolders(home) : await unixFolders()
  // Where the command-line tools were found before.
  const remembered = Object.values(recordOf(readJson<unknown>(host.dataFile("cli-paths.json"), null)))
  const folders = [...common, ...system, ...remembered.flatMap((path) => (textOf(path) ? dirname(textOf(path)) : []))]
  const isUsable = (dir: string) => isFolder(dir).catch(() => false) // its drive may not answer
  const existing = await Promise.all([...new Set(folders)].map(async (dir) => ((await isUsable(dir)) ? [dir] : [])))
  return existing.flat()
}

/** For whatever runs on behalf of the user: it finds the programs that their own terminal finds, and then further ones. */
export const userSearchPath = async (host: Host): Promise<string> => joined([ownPath(), ...(await extraPathDirs(host))])

/** For the command-line tools that the application sets up itself: their own folders come first. */
export const toolSearchPath = async (host: Host): Promise<string> => joined([...(await extraPathDirs(host)), ownPath()])

const ownPath = (): string => process.env.PATH ?? process.env.Path ?? ""
const joined = (folders: readonly string[]): string => folders.filter(Boolean).join(delimiter)

function windowsFolders(home: string): string[] {
  const { env } = process
  const roaming = env.APPDATA || join(home, "AppData/Roaming")
  const local = env.LOCALAPPDATA || join(home, "AppData/Local")
  const programs = env.ProgramFiles || "C:\\Program Files"
  const programs32 = env["ProgramFiles(x86)"] || "C:\\Program Files (x86)"
  return [
    join(roaming, "npm"),
    join(programs, "nodejs"),
    join(local, "Microsoft/WinGet/Links"),
    join(programs, "sf/bin"),
    join(local, "sf/client/bin"),
    ...[local, programs32, programs].map((dir) => join(dir, "Google/Cloud SDK/google-cloud-sdk/bin")),
  ]
}

async function unixFolders(): Promise<string[]> {
  npmFolder ??= npmPrefixBin()
  const npm = await npmFolder
  return [
    ...(npm ? [npm] : []),
    "/usr/local/bin",
    "/opt/homebrew/bin",
    "/usr/local/google-cloud-sdk/bin",
    "/opt/homebrew/share/google-cloud-sdk/bin",
  ]
}

/** Asked once in a run, because npm takes its time. */
let npmFolder: Promise<string | null> | undefined

async function npmPrefixBin(): Promise<string | null> {
  const env = { ...process.env, npm_config_update_notifier: "false" }
  const result = await runProgram("npm", ["prefix", "-g"], { timeoutMs: 8000, env }).catch(() => null)
  const prefix = result?.code === 0 ? result.output.trim() : ""
  return prefix ? join(prefix, "bin") : null
}
