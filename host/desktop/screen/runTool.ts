import { existsSync } from "node:fs"
import { delimiter, join } from "node:path"
import { runProgram } from "../../processes/runProgram.ts"

const LIMIT_MS = 20_000

/** Runs one of the system's own programs for windows and input, and answers what it writes. */
export async function runTool(program: string, args: readonly string[], input?: string): Promise<string> {
  const options = { timeoutMs: LIMIT_MS, ...(input !== undefined && { input }) }
  const { code, output, errors, isTimedOut } = await runProgram(program, args, options)
  if (isTimedOut) throw new Error(`${program} did not answer in time.`)
  if (code !== 0) throw new Error(errors.trim().split("\n").at(-1) || `${program} has failed.`)
  return output
}

/** Whether programs can see and use the windows of this desktop. Wayland keeps them apart. */
export function canUseScreen(platform: string, env: NodeJS.ProcessEnv): boolean {
  if (platform !== "linux" || !env.DISPLAY || env.XDG_SESSION_TYPE === "wayland") return false
  const folders = (env.PATH ?? "").split(delimiter)
  return ["convert", "wmctrl", "xdotool"].every((name) => folders.some((folder) => existsSync(join(folder, name))))
}
