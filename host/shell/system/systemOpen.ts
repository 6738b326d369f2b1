import type { SystemOpen } from "../shell.ts"
import { runProgram } from "./runProgram.ts"

type Launch = readonly [program: string, ...args: string[]]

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

async function hand([program, ...args]: Launch = ["xdg-open"], target: string): Promise<boolean> {
  const { code } = await runProgram(program, [...args, target])
  // The file manager of Windows answers 1 also when all went well.
  return code === 0 || (program === "explorer.exe" && code === 1)
}

function parse(address: string): URL | null {
  try {
    return new URL(address)
  } catch {
    return null
  }
}
