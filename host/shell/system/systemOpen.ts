import { startProgram } from "../../processes/startProgram.ts"
import type { SystemOpen } from "../shell.ts"

type Launch = readonly [program: string, ...args: string[]]

/** What has not failed by then is running. */
const STARTED_MS = 3000

const ADDRESS: Readonly<Record<string, Launch>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"],
}
const FILE: Readonly<Record<string, Launch>> = { darwin: ["open"], win32: ["explorer.exe"] }

export const systemOpen: SystemOpen = {
  async address(address) {
    const url = parse(address)
    if (url?.protocol !== "http:" && url?.protocol !== "https:") return false
    return hand(ADDRESS[process.platform], url.href)
  },
  path: (fileOrFolder) => hand(FILE[process.platform], fileOrFolder),
}

/** The program that opens it may be the user's own, and stays when this process ends. */
async function hand([program, ...args]: Launch = ["xdg-open"], target: string): Promise<boolean> {
  const child = await startProgram(program, [...args, target], { detached: true, stdio: "ignore" }).catch(() => null)
  if (!child) return false
  child.unref()
  return new Promise((resolve) => {
    // The file manager of Windows answers 1 also when all went well.
    child.once("exit", (code) => resolve(code === 0 || (program === "explorer.exe" && code === 1)))
    setTimeout(() => resolve(true), STARTED_MS).unref()
  })
}

function parse(address: string): URL | null {
  try {
    return new URL(address)
  } catch {
    return null
  }
}
