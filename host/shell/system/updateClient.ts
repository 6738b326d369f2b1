import { createHash } from "node:crypto"
import { createWriteStream } from "node:fs"
import { mkdir, rm } from "node:fs/promises"
import path from "node:path"
import { pipeline } from "node:stream/promises"
import { messageOf } from "../../../common/failure.ts"
import { httpFetch, httpsFetch } from "../../http.ts"
import { createListeners } from "../listeners.ts"
import type { UpdateClient, UpdateEvent } from "../shell.ts"
import { replaceApplication } from "./replaceApplication.ts"
import { runSystemProgram } from "./runSystemProgram.ts"

export interface UpdateOptions {
  /** Names the newest version. */
  readonly feed: string
  readonly version: string
  readonly applicationFolder: string
  /** Where the archive lies until it is unpacked. */
  readonly scratchFolder: () => string
  readonly quit: () => Promise<boolean>
  readonly fetch?: typeof httpFetch
}

interface Release {
  readonly version: string
  readonly archive: string
  readonly size: number
  /** In hexadecimal digits. */
  readonly sha512: string
}

export interface InstallingUpdateClient extends UpdateClient {
  /** The last step of quitting. Without a downloaded update it does nothing. */
  installOnQuit(): Promise<void>
}

const FEED_TIMEOUT_MS = 30_000
const DOWNLOAD_TIMEOUT_MS = 60 * 60_000
const PROGRESS_MS = 250

/** Downloads a newer version by itself, unpacks it beside the running one, and puts it in its place at quit. */
export function createUpdateClient(options: UpdateOptions): InstallingUpdateClient {
  const { fetch = httpFetch, applicationFolder } = options
  const events = createListeners<[UpdateEvent]>()
  const newFolder = `${applicationFolder}.new`
  let unpacked: string | null = null
  let download: Promise<void> | null = null
  let startsAgain = false

  async function readFeed(): Promise<Release> {
    const response = await httpsFetch(secure(options.feed), { timeoutMs: FEED_TIMEOUT_MS }, fetch)
    if (!response.ok) throw new Error(`The update feed answered ${response.status}.`)
    return readRelease(await response.json(), options.feed)
  }

  async function check(): Promise<void> {
    events.call({ type: "checking" })
    const release = await readFeed()
    const { version } = release
    if (!isNewer(version, options.version)) return events.call({ type: "none", version })
    if (unpacked === version) return events.call({ type: "downloaded", version })
    events.call({ type: "available", version })
    if (download) return
    download = fetchRelease(release)
      .then(() => {
        unpacked = version
        events.call({ type: "downloaded", version })
      })
      .catch(reportFailure)
      .finally(() => {
        download = null
      })
  }

  async function fetchRelease(release: Release): Promise<void> {
    const folder = options.scratchFolder()
    const archive = path.join(folder, "update.archive")
    try {
      await mkdir(folder, { recursive: true })
      await downloadChecked(release, archive)
      // Nothing that came in is touched before its digest is right.
      unpacked = null
      await rm(newFolder, { recursive: true, force: true })
      await mkdir(newFolder)
      const { code } = await runSystemProgram("tar", ["-xf", archive, "-C", newFolder])
      if (code !== 0) throw new Error("The update could not be unpacked.")
    } finally {
      await rm(archive, { force: true })
    }
  }

  async function downloadChecked({ archive, size, sha512 }: Release, file: string): Promise<void> {
    const response = await httpsFetch(archive, { timeoutMs: DOWNLOAD_TIMEOUT_MS }, fetch)
    if (!response.ok || !response.body) throw new Error(`The update's download answered ${response.status}.`)
    const hash = createHash("sha512")
    const startedAt = Date.now()
    let transferred = 0
    let reportedAt = 0

    async function* watched(body: AsyncIterable<Uint8Array>) {
      for await (const piece of body) {
        hash.update(piece)
        transferred += piece.length
        if (transferred > size) throw new Error("The update is larger than announced.")
        if (Date.now() - reportedAt >= PROGRESS_MS) {
          reportedAt = Date.now()
          const bytesPerSecond = Math.round((transferred * 1000) / Math.max(reportedAt - startedAt, 1))
          events.call({
            type: "progress",
            percent: (transferred * 100) / size,
            transferred,
            total: size,
            bytesPerSecond,
          })
        }
        yield piece
      }
    }
    await pipeline(watched(response.body), createWriteStream(file))
    if (transferred !== size || hash.digest("hex") !== sha512) throw new Error("The update is damaged.")
  }

  function reportFailure(error: unknown): void {
    events.call({ type: "error", message: messageOf(error) })
  }

  return {
    async check() {
      try {
        await check()
      } catch (error) {
        reportFailure(error)
        throw error
      }
    },
    quitAndInstall() {
      if (!unpacked) return
      startsAgain = true
      void options.quit().then((hasQuit) => {
        startsAgain &&= hasQuit
      })
    },
    on: events.add,
    async installOnQuit() {
      if (!unpacked) return
      const command = [process.execPath, ...process.execArgv, ...process.argv.slice(1)] as [string, ...string[]]
      await replaceApplication({
        pid: process.pid,
        folder: applicationFolder,
        newFolder,
        command: startsAgain ? command : null,
      })
    },
  }
}

function readRelease(feed: unknown, feedAddress: string): Release {
  const { version, archive, size, sha512 } = (feed ?? {}) as Record<string, unknown>
  const isComplete =
    typeof version === "string" && typeof archive === "string" && typeof size === "number" && typeof sha512 === "string"
  if (!isComplete) throw new Error("The update feed is damaged.")
  return { version, archive: secure(new URL(archive, feedAddress).href), size, sha512: sha512.toLowerCase() }
}

function secure(address: string): string {
  if (!address.startsWith("https://")) throw new Error("Updates come from https addresses only.")
  return address
}

/** Compares versions number by number; "1.10.0" is newer than "1.9.2". */
export function isNewer(version: string, than: string): boolean {
  const numbers = (text: string) => text.split(/[.+-]/).map(Number)
  const [one, other] = [numbers(version), numbers(than)]
  for (let index = 0; index < 3; index++) {
    const difference = (one[index] || 0) - (other[index] || 0)
    if (difference !== 0) return difference > 0
  }
  return false
}
