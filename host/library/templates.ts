import { readFile, rm, stat } from "node:fs/promises"
import { basename, extname, join } from "node:path"
import { isRecord, listOf, textOf } from "../../common/json.ts"
import type { StageResult } from "../../common/records/automation.ts"
import type { DashboardTemplate } from "../../common/records/library.ts"
import { safe } from "../files/guards.ts"
import { readJson, setAside, writeJson } from "../files/jsonFile.ts"
import { removeStagedFile, stageFile } from "../files/stageFile.ts"
import { replaceByCopy } from "../files/writeAtomic.ts"
import type { Host } from "../host.ts"
import { sharedHostOf } from "../instances/sharedHost.ts"
import { timeId } from "./store.ts"

/** Generators of dashboards look for it under this name. */
const PRIMARY = "dashboard-template.html"
const TITLE = "Add dashboard template(s)"
const FILTERS = [
  { name: "HTML templates", extensions: ["html", "htm"] },
  { name: "All files", extensions: ["*"] },
]

/** HTML files that the user keeps as patterns for dashboards. They lie in a folder of their own, apart from the Library. */
export function registerTemplates(host: Host): void {
  const templatesDir = host.dataFile("templates")
  const tplIndexPath = join(templatesDir, "index.json")
  const fileOf = ({ file }: DashboardTemplate) => join(templatesDir, basename(file))

  function readTplIndex(): DashboardTemplate[] {
    const content: unknown = readJson(tplIndexPath, [])
    if (!Array.isArray(content)) setAside(tplIndexPath)
    return listOf(content).flatMap((record) => (isRecord(record) ? (templateOf(record) ?? []) : []))
  }
  const find = (id: string) => readTplIndex().find((template) => template.id === id)

  function change(rule: (templates: readonly DashboardTemplate[]) => readonly DashboardTemplate[]): void {
    writeJson(tplIndexPath, rule(readTplIndex()))
    sharedHostOf(host).push("onTemplatesChanged")
  }

  /** Earlier versions brought templates of their own along. */
  async function dropSeededTemplates(): Promise<void> {
    const records = listOf(readJson(tplIndexPath, [])).filter(isRecord)
    const seeded = records.filter(({ builtin }) => builtin === true)
    if (seeded.length === 0) return
    writeJson(
      tplIndexPath,
      records.filter((record) => !seeded.includes(record)),
    )
    for (const { file } of seeded) await rm(join(templatesDir, basename(textOf(file)) || "none"), { force: true })
  }

  host.handle("templates.list", async () => {
    await dropSeededTemplates()
    return readTplIndex()
  })

  host.handle("templates.read", async (id) => {
    const template = find(id)
    return template ? readFile(fileOf(template), "utf8").catch(() => null) : null
  })

  host.handle("templates.add", async () => {
    const files = await host.shell.dialogs.openFiles({ title: TITLE, multiple: true, filters: FILTERS })
    if (files.length === 0) return { ok: false, added: [] }
    await dropSeededTemplates()
    const added = (await Promise.all(files.map((file) => store(file).catch(() => [])))).flat()
    change((templates) => [...added.toReversed(), ...templates])
    return { ok: true, added }
  })

  async function store(source: string): Promise<DashboardTemplate[]> {
    const id = timeId("tpl")
    const template = { id, name: basename(source), file: id + (extname(source) || ".html"), createdAt: Date.now() }
    const copy = join(templatesDir, template.file)
    await replaceByCopy(copy, source)
    return [{ ...template, bytes: (await stat(copy)).size }]
  }

  host.handle("templates.delete", async (id) => {
    const template = find(id)
    if (template) await rm(fileOf(template), { force: true }).catch(() => {}) // its record goes all the same
    change((templates) => templates.filter((one) => one.id !== id))
    return true
  })

  host.handle("templates.stage", async (ids, root): Promise<StageResult> => {
    if (!root) return { ok: false, staged: [] }
    const wanted = listOf(ids)
    const staged: string[] = []
    const unwanted = wanted.length === 0 && (await safe(root, PRIMARY).catch(() => null))
    if (unwanted) await removeStagedFile(host, unwanted)
    for (const [position, id] of wanted.entries()) {
      const template = find(String(id))
      if (!template) continue
      const name = position === 0 ? PRIMARY : basename(template.name || template.file)
      try {
        if (await stageFile(host, fileOf(template), await safe(root, name))) staged.push(name)
      } catch {
        // The turn goes on without it.
      }
    }
    return { ok: true, staged }
  })
}

function templateOf(record: Record<string, unknown>): DashboardTemplate | null {
  const [id, file] = [textOf(record.id), textOf(record.file)]
  if (!id || !file) return null
  const numbers = { bytes: Number(record.bytes) || 0, createdAt: Number(record.createdAt) || 0 }
  return { id, name: textOf(record.name), file, ...numbers }
}
