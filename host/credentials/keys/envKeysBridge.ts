import { readFile } from "node:fs/promises"
import { basename, dirname } from "node:path"
import { attempt, attemptAsync } from "../../../common/failure.ts"
import type { Host } from "../../host.ts"
import type { EnvVault } from "./envVault.ts"

/**
 * Answers the page's `envKeys`. Values come in and never go out: what is answered are names, last characters, and the
 * scrubbed answer of a document's request. `keysChanged` is called after every change.
 */
export function registerEnvIpc(host: Host, vault: EnvVault, keysChanged: () => void): void {
  const changing = <Answer>(answer: Answer): Answer => {
    keysChanged()
    return answer
  }

  host.handle("envKeys.list", () => attempt(() => ({ available: vault.available(), groups: vault.list() })))
  host.handle("envKeys.names", () => attempt(() => ({ names: vault.names() })))
  host.handle("envKeys.saveGroup", (group) => changing(vault.saveGroup(group)))
  host.handle("envKeys.setVar", (key) => changing(vault.setVar(key)))
  host.handle("envKeys.removeVar", ({ name }) => changing(vault.removeVar(name)))
  host.handle("envKeys.removeGroup", ({ id }) => changing(vault.removeGroup(id)))
  host.handle("envKeys.import", async (lines) => {
    const checked = await attemptAsync(() => vault.checkReplacement(lines))
    return checked.ok ? changing(vault.importVars(lines)) : checked
  })
  host.handle("envKeys.importFile", async (target) => {
    const [file] = await host.shell.dialogs.openFiles({
      title: "Choose a .env file",
      showHidden: true,
      filters: [
        { name: "Environment files", extensions: ["env", "txt", ""] },
        { name: "All files", extensions: ["*"] },
      ],
    })
    if (!file) return { ok: false, cancelled: true }
    const text = await attemptAsync(async () => ({ text: await readFile(file, "utf8") }))
    if (!text.ok) return { ok: false, error: `That file could not be read: ${text.error}` }
    // A project's keys are labelled after the project.
    const label = target.label || basename(dirname(file)) || "Imported"
    const imported = vault.importVars({ ...target, label, text: text.text })
    return changing(imported.ok ? { ...imported, file } : imported)
  })
  host.handle("envKeys.providers", () => attempt(() => ({ groups: vault.providerGroups() })))
  host.handle("envKeys.providerCatalog", () => attempt(() => ({ providers: vault.providerCatalog() })))
  host.handle("envKeys.providerModels", ({ group, refresh }) =>
    // Their prices come with them.
    attemptAsync(async () => ({ models: await vault.providerModels(group, { refresh: refresh === true }) })).then(
      changing,
    ),
  )
  host.handle("envKeys.fetch", (request) =>
    attemptAsync(async () => ({ response: await vault.keyedFetch(request ?? {}) })),
  )
}
