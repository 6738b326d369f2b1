import type { Dirent } from "node:fs"
import { access, readdir, readFile } from "node:fs/promises"
import { basename, join } from "node:path"
import type { Playbook } from "../../../common/records/automation.ts"
import type { Host } from "../../host.ts"
import { prettify, withoutMd } from "./names.ts"
import { firstSentence, parsePlaybook } from "./playbookText.ts"

/** The files that hold the procedure of a folder, by preference. */
const ENTRY_NAMES = ["playbook.md", "index.md"]

export const isEntryName = (name: string): boolean => ENTRY_NAMES.includes(name.toLowerCase())

/** Outside the user-data folder, so that every profile has the same playbooks. */
export const userPlaybookRoot = (host: Host): string => join(host.shell.paths.appData(), "Pelmora", "playbooks")

interface Found {
  readonly path: string
  /** The folder that is the playbook; null for a single file. */
  readonly folder: string | null
}

/**
 * Every playbook on disk, the user's own first. A root holds single files, folders with an entry file, and folders that
 * only group such playbooks. Of two with one id the first counts.
 */
export async function scanPlaybooks(host: Host): Promise<readonly Playbook[]> {
  const { appData, app } = host.shell.paths
  const roots = [
    { folder: userPlaybookRoot(host), bundled: false },
    { folder: join(appData(), "Pelmora", "code-skills"), bundled: false },
    { folder: join(app(), "playbooks"), bundled: true },
  ]
  const read = await Promise.all(
    roots.map(async ({ folder, bundled }) => {
      const found = await playbooksIn(folder, true)
      return Promise.all(found.map((entry) => readPlaybookEntry(entry, bundled)))
    }),
  )
  const byId = new Map<string, Playbook>()
  for (const playbook of read.flat()) if (playbook && !byId.has(playbook.id)) byId.set(playbook.id, playbook)
  return [...byId.values()]
}

async function playbooksIn(root: string, isRoot: boolean): Promise<readonly Found[]> {
  const found = await Promise.all(
    (await entriesOf(root)).map(async (entry): Promise<readonly Found[]> => {
      const path = join(root, entry.name)
      if (!entry.isDirectory()) return /\.md$/i.test(entry.name) ? [{ path, folder: null }] : []
      const main = await findEntry(path)
      if (main) return [{ path: main, folder: path }]
      return isRoot ? playbooksIn(path, false) : []
    }),
  )
  return found.flat()
}

export const entriesOf = (folder: string): Promise<readonly Dirent[]> =>
  readdir(folder, { withFileTypes: true }).catch(() => [])

async function findEntry(folder: string): Promise<string | null> {
  for (const name of ENTRY_NAMES) {
    const path = join(folder, name)
    if (await exists(path)) return path
  }
  return null
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  )

export async function readPlaybookEntry({ path, folder }: Found, bundled: boolean): Promise<Playbook | null> {
  const text = await readFile(path, "utf8").catch(() => null)
  if (text === null) return null
  const { fields, body } = parsePlaybook(text)
  const name = basename(folder ?? path)
  const id = fields.id || `user.${withoutMd(name).replace(/\s+/g, "-").toLowerCase()}`
  return {
    id,
    name: fields.name || prettify(name),
    description: fields.description || firstSentence(body),
    slug: id.replace(/^(?:builtin|user)\./, "").replaceAll(".", "-"),
    ...(fields.icon ? { icon: fields.icon } : {}),
    path,
    assetRoot: folder,
    bundled,
  }
}
