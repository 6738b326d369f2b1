import { constants } from "node:fs"
import { access, stat } from "node:fs/promises"
import { join } from "node:path"

// Package managers put three launchers beside each other, and only these run by themselves.
const WINDOWS_ENDINGS = [".exe", ".cmd", ".bat", ".com"]

/** Where a program lies that is called by its name alone; null when none of the folders has it. */
export async function findProgram(
  name: string,
  folders: readonly string[],
  platform: string = process.platform,
): Promise<string | null> {
  const endings = platform === "win32" ? WINDOWS_ENDINGS : [""]
  for (const folder of folders) {
    for (const ending of endings) {
      const path = join(folder, name + ending)
      if (await isProgram(path)) return path
    }
  }
  return null
}

async function isProgram(path: string): Promise<boolean> {
  try {
    await access(path, constants.X_OK)
    return (await stat(path)).isFile()
  } catch {
    return false
  }
}
