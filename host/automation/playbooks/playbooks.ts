import { copyFile, readFile, stat } from "node:fs/promises"
import { basename, join, resolve } from "node:path"
import { attemptAsync } from "../../../common/failure.ts"
import { listOf, textOf } from "../../../common/json.ts"
import type { HostResult } from "../../../common/records/account.ts"
import type { Playbook, PlaybookAsset, PlaybookDraft, StageResult } from "../../../common/records/automation.ts"
import { isPlaceTaken, stageFile } from "../../files/stageFile.ts"
import { writeAtomic } from "../../files/writeAtomic.ts"
import type { Host } from "../../host.ts"
import { slugifyPlaybook, takeName, uniquePlaybookSlug } from "./names.ts"
import { buildPlaybookMarkdown } from "./playbookText.ts"
import { entriesOf, isEntryName, readPlaybookEntry, scanPlaybooks, userPlaybookRoot } from "./scanPlaybooks.ts"

const MAX_FILE_BYTES = 64 * 1024 * 1024
const NOTHING_STAGED: StageResult = { ok: false, staged: [] }

/** Playbooks are looked for afresh each time: people edit them with other programs. */
export function createPlaybooks(host: Host) {
  const find = async (id: string): Promise<Playbook | undefined> =>
    (await scanPlaybooks(host)).find((playbook) => playbook.id === id)

  async function read(id: string): Promise<string | null> {
    const playbook = await find(id)
    return playbook ? readFile(playbook.path, "utf8").catch(() => null) : null
  }

  /** The files that come with a playbook. */
  async function assets(id: string): Promise<readonly PlaybookAsset[]> {
    const folder = (await find(id))?.assetRoot
    if (!folder) return []
    return Promise.all(
      (await assetNames(folder)).map(async (name) => ({ name, bytes: (await sizeOf(join(folder, name))) ?? 0 })),
    )
  }

  async function stageAssets(id: string, root: string): Promise<StageResult> {
    const folder = id && root ? (await find(id))?.assetRoot : null
    if (!folder) return NOTHING_STAGED
    if (!(await isFolder(root))) return { ok: true, staged: [] }
    const files = (await assetNames(folder)).map((name) => ({ source: join(folder, name), name }))
    return stage(files, root)
  }

  /**
   * For the files that the user has added to a chat's playbook. Each gets a name in the folder that no other file has, and
   * keeps it from turn to turn.
   */
  async function stagePicked(paths: readonly string[], root: string): Promise<StageResult> {
    if (!root || listOf(paths).length === 0) return NOTHING_STAGED
    try {
      const used = new Set<string>()
      const staged: string[] = []
      const left = new Set(paths.filter((path) => textOf(path) !== ""))
      for (const source of await usable(paths)) {
        let name = takeName(basename(source), used)
        while (await isPlaceTaken(host, source, join(root, name))) name = takeName(basename(source), used)
        await stage([{ source, name }], root)
        // The agent may have changed it there.
        if ((await sizeOf(join(root, name))) === null) continue
        staged.push(name)
        left.delete(source)
      }
      return { ok: true, staged, ...(left.size > 0 && { left: [...left] }) }
    } catch {
      return NOTHING_STAGED
    }
  }

  async function stage(
    files: readonly { readonly source: string; readonly name: string }[],
    root: string,
  ): Promise<StageResult> {
    const staged: string[] = []
    for (const { source, name } of files) {
      const target = join(root, name)
      if (resolve(source) === resolve(target) || (await stageFile(host, source, target))) staged.push(name)
    }
    return { ok: true, staged }
  }

  async function create(
    input: PlaybookDraft,
  ): Promise<HostResult<{ id: string; slug: string; name: string; files: readonly string[] }>> {
    const [name, body] = [textOf(input?.name).trim(), textOf(input?.body).trim()]
    if (!name) return { ok: false, error: "A name is required." }
    if (!body) return { ok: false, error: "The playbook body is required." }
    return attemptAsync(async () => {
      const root = userPlaybookRoot(host)
      const place = join(root, uniquePlaybookSlug(root, slugifyPlaybook(name)))
      const text = buildPlaybookMarkdown({ ...input, name, body })
      const picked = listOf(input.files).filter((path): path is string => Boolean(textOf(path)))
      const folder = picked.length > 0 ? place : null
      const path = folder ? join(folder, "playbook.md") : `${place}.md`
      await writeAtomic(path, text)
      const files = folder ? await copyInto(folder, picked) : []
      const made = await readPlaybookEntry({ path, folder }, false)
      if (!made) throw new Error("The new playbook could not be read.")
      return { id: made.id, slug: made.slug, name: made.name, files }
    })
  }

  return { list: () => scanPlaybooks(host), read, assets, stageAssets, stagePicked, create }
}

async function copyInto(folder: string, paths: readonly string[]): Promise<readonly string[]> {
  const used = new Set(["playbook.md"])
  const copied: string[] = []
  for (const path of await usable(paths)) {
    const name = takeName(basename(path), used)
    const isCopied = await copyFile(path, join(folder, name)).then(
      () => true,
      () => false,
    )
    if (isCopied) copied.push(name)
  }
  return copied
}

async function assetNames(folder: string): Promise<readonly string[]> {
  const entries = await entriesOf(folder)
  return entries.filter((entry) => entry.isFile() && !isEntryName(entry.name)).map(({ name }) => name)
}

/** The files among the paths that are not too large. */
async function usable(paths: readonly string[]): Promise<readonly string[]> {
  const found = await Promise.all(
    paths.map(async (path) => {
      const bytes = textOf(path) ? await sizeOf(path) : null
      return bytes !== null && bytes <= MAX_FILE_BYTES ? [path] : []
    }),
  )
  return found.flat()
}

/** Null when there is no such file. */
const sizeOf = (path: string): Promise<number | null> =>
  stat(path).then(
    (found) => (found.isFile() ? found.size : null),
    () => null,
  )

const isFolder = (path: string): Promise<boolean> =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  )
