import { copyFile, mkdir, stat } from "node:fs/promises"
import { delimiter, join } from "node:path"
import { createInterface } from "node:readline"
import { messageOf } from "../../../common/failure.ts"
import type { VideoInstallResult, VideoToolchainStatus } from "../../../common/records/library.ts"
import { readJson } from "../../files/jsonFile.ts"
import { startProcess } from "../../processes/processTree.ts"
import { shippedFile } from "../../shippedFile.ts"

export interface Progress {
  readonly phase: string
  /** From 0 to 1. */
  readonly percent?: number
  readonly message?: string
}

const LICENSE_URL = "https://www.remotion.dev/license"
const isWindows = process.platform === "win32"

/** The programs that render films. They have a licence of their own, so the user installs them. */
export interface VideoToolchain {
  /** Where they lie; projects below it find them. */
  readonly folder: string
  toolchainStatus(): Promise<VideoToolchainStatus>
  installToolchain(onProgress: (progress: Progress) => void): Promise<VideoInstallResult>
}

/** `searchPath` says where programs are looked for. */
export function createToolchain(folder: string, searchPath: () => Promise<string>): VideoToolchain {
  return {
    folder,
    async toolchainStatus() {
      // npm writes this file when everything else is there.
      const installed = await exists(join(folder, "node_modules/.package-lock.json"))
      const folders = (await searchPath()).split(delimiter).filter(Boolean)
      const found = await Promise.all(folders.map((one) => exists(join(one, isWindows ? "npm.cmd" : "npm"))))
      return { installed, npmAvailable: found.includes(true), licenseUrl: LICENSE_URL }
    },

    async installToolchain(onProgress) {
      try {
        await mkdir(folder, { recursive: true })
        // The lock names each package with the digest of its content; nothing else gets installed.
        for (const name of ["package.json", "package-lock.json"]) {
          await copyFile(shippedFile(`video-toolchain/${name}`), join(folder, name))
        }
        await runNpm(folder, await searchPath(), onProgress)
        return { ok: true }
      } catch (error) {
        return { ok: false, error: messageOf(error) }
      }
    },
  }
}

async function runNpm(cwd: string, path: string, onProgress: (progress: Progress) => void): Promise<void> {
  const { packages = {} } = readJson<{ packages?: object }>(join(cwd, "package-lock.json"), {})
  const total = Object.keys(packages).length
  const args = ["ci", "--ignore-scripts", "--no-audit", "--no-fund", "--loglevel=http"]
  const env = { ...process.env, PATH: path, npm_config_update_notifier: "false" }
  const child = await startProcess("npm", args, { cwd, env, shell: isWindows, stdio: ["ignore", "ignore", "pipe"] })
  const reasons: string[] = []
  let fetched = 0
  if (child.stderr) {
    createInterface(child.stderr).on("line", (line) => {
      const [, reason] = /^npm (?:error|ERR!)\s*(.*)/.exec(line) ?? []
      const [, name] = /\/([^/\s]+)\.tgz\b/.exec(line) ?? []
      if (reason) reasons.push(reason)
      else if (name) onProgress({ phase: "npm", message: name, percent: Math.min(1, ++fetched / total) })
    })
  }
  const code = await new Promise<number | null>((resolve) => child.once("close", resolve))
  if (code !== 0) throw new Error(reasons.slice(0, 6).join("\n") || "The install did not finish.")
}

const exists = (path: string): Promise<boolean> =>
  stat(path).then(
    () => true,
    () => false,
  )
