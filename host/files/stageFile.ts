import { createHash } from "node:crypto"
import { createReadStream } from "node:fs"
import { access, chmod, rm, stat } from "node:fs/promises"
import { dirname } from "node:path"
import { recordOf } from "../../common/json.ts"
import type { Host } from "../host.ts"
import { mustAnswer } from "./answering.ts"
import { isMissing, readJson, writeJson } from "./jsonFile.ts"
import { replaceByCopy } from "./writeAtomic.ts"

const MAX_REMEMBERED = 2_000

/**
 * Copies a file into a working folder, where it may have been copied before. A file of that name which the user or the
 * agent has made or changed is left alone. Answers whether the copy is there.
 */
export async function stageFile(host: Host, source: string, target: string): Promise<boolean> {
  try {
    await mustAnswer(source, target)
    // A folder that was renamed, or whose drive is away, is not made anew.
    await access(dirname(target))
    const [wanted, present] = await Promise.all([digestOf(source), digestOf(target)])
    if (wanted === null) return false
    if (present !== wanted) {
      if (present !== null && present !== lastStaged(host, target)) return false
      await replaceByCopy(target, source)
    }
    await letRunAs(source, target)
    remember(host, target, wanted)
    return true
  } catch {
    return false // what cannot be read or copied is not there
  }
}

/** A script can be run from its copy too. */
async function letRunAs(source: string, target: string): Promise<void> {
  const right = (await stat(source)).mode & 0o111
  const { mode } = await stat(target)
  // Some drives know no such right.
  if (right && !(mode & 0o111)) await chmod(target, (mode & 0o777) | right).catch(() => {})
}

/** Whether another file lies where the copy would be. A copy of this one that was changed since is none. */
export async function isPlaceTaken(host: Host, source: string, target: string): Promise<boolean> {
  try {
    await mustAnswer(source, target)
    const [wanted, present] = await Promise.all([digestOf(source), digestOf(target)])
    const staged = lastStaged(host, target)
    return present !== null && present !== wanted && staged !== present && staged !== wanted
  } catch {
    return false // copying fails by the same reason
  }
}

/** Takes a staged copy out of the working folder, unless somebody has changed it. */
export async function removeStagedFile(host: Host, target: string): Promise<void> {
  const staged = lastStaged(host, target)
  if (staged === undefined) return
  try {
    await mustAnswer(target)
    if ((await digestOf(target)) !== staged) return
    await rm(target)
    remember(host, target, null)
  } catch {
    // It stays.
  }
}

// ---- what was staged where ----

const recordFile = (host: Host) => host.dataFile("staged-files.json")
const lastStaged = (host: Host, target: string) => recordOf(readJson(recordFile(host), {}))[target]

function remember(host: Host, target: string, digest: string | null): void {
  const staged = recordOf(readJson(recordFile(host), {}))
  if ((staged[target] ?? null) === digest) return
  const { [target]: _, ...others } = staged
  const entries = Object.entries(others).slice(1 - MAX_REMEMBERED)
  writeJson(recordFile(host), Object.fromEntries(digest ? [...entries, [target, digest]] : entries))
}

// ---- digests ----

/** Files are staged before every turn and hardly ever change. */
const knownDigests = new Map<string, { readonly stamp: string; readonly digest: string }>()

/** Null for a file that is not there. */
async function digestOf(path: string): Promise<string | null> {
  const found = await stat(path).catch((error) => {
    if (isMissing(error)) return null
    throw error
  })
  if (!found) return null
  const stamp = `${found.ino} ${found.size} ${found.mtimeMs} ${found.ctimeMs}`
  const known = knownDigests.get(path)
  if (known?.stamp === stamp) return known.digest
  const hash = createHash("sha256")
  for await (const piece of createReadStream(path)) hash.update(piece)
  const digest = hash.digest("hex")
  knownDigests.set(path, { stamp, digest })
  return digest
}
