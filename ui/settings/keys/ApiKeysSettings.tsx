import { Plus } from "lucide-react"
import { useEffect, useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { KeyImportResult, SavedKeyGroupListing } from "../../../common/records/credentials.ts"
import { getBridge } from "../../bridge.ts"
import { Button, ConfirmDialog, Notice, TitledBlock } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { keyStoreName, NoKeyStore } from "../keyStore.tsx"
import { accepted, usePanelTask } from "../panelTask.ts"
import { AddKeysForm, type NewKeys } from "./AddKeysForm.tsx"
import { KeyGroupEntry } from "./KeyGroupEntry.tsx"

/** Values go in here, as text or as a file that the host reads, and never come back: the lists hold names and tails. */
export function ApiKeysSettings() {
  const { envKeys } = getBridge() ?? {}
  const { running, error, setError, run } = usePanelTask()
  const [groups, setGroups] = useState<readonly SavedKeyGroupListing[] | null>(null)
  const [hasKeyStore, setHasKeyStore] = useState(true)
  const [notice, setNotice] = useState("")
  /** The group that keys are added to; "new" for one that the form makes. */
  const [target, setTarget] = useState<SavedKeyGroupListing | "new" | null>(null)
  const [toDelete, setToDelete] = useState<SavedKeyGroupListing | null>(null)
  const isBusy = running !== null

  const load = async () => {
    // Some of these keys run models.
    void useAppStore.getState().refreshByoModels()
    const answer = accepted(await envKeys?.list?.(), "Could not read your saved keys.")
    setGroups(answer.groups ?? [])
    setHasKeyStore(answer.available !== false)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the panel is first shown
  useEffect(() => {
    if (envKeys) void run("work", load)
  }, [])

  if (!envKeys) return <TitledBlock title="API keys">API keys are in the desktop app.</TitledBlock>

  const open = (next: typeof target) => {
    setTarget(next)
    setError("")
    setNotice("")
  }
  const take = async (imported: KeyImportResult) => {
    setNotice(describeImport(imported))
    setTarget(null)
    await load()
  }
  const importText = (keys: NewKeys, text: string) => {
    setNotice("")
    return run("work", async () =>
      take(accepted(await envKeys.import?.({ ...keys, text }), "Those keys could not be saved.")),
    )
  }
  const importEnvFile = (keys: NewKeys) => {
    setNotice("")
    return run("work", async () => {
      const answer = await envKeys.importFile?.(keys)
      if (answer && "cancelled" in answer) return
      await take(accepted(answer, "That file could not be imported."))
    })
  }
  /** The list shows the true state, whatever came of the change. */
  const change = (call: Promise<Parameters<typeof accepted>[0]> | undefined) => {
    setNotice("")
    return run("work", async () => {
      const answer = await call
      await load()
      accepted(answer, "That could not be changed.")
    })
  }

  return (
    <TitledBlock
      title="API keys"
      desc={`Keys for the services you build against. Each one is encrypted with your ${keyStoreName()} and stays on this computer — there is no .env file on disk to find. The assistant is given the variable names and uses them in scripts, in commands, and in documents in your Library; it cannot read the values, and a key it prints by accident comes back with the key removed. To run AI models on your own account, use Model providers.`}
    >
      <div className="stack">
        {!hasKeyStore && <NoKeyStore what="keys" />}
        {groups === null && !error && <p className="faint late">Loading…</p>}
        {groups?.length === 0 && (
          <p className="faint">
            Nothing saved yet. Paste a <code>.env</code> below, or import one you already have.
          </p>
        )}
        {groups && groups.length > 0 && (
          <ul className="entries">
            {groups.map((group) => (
              <KeyGroupEntry
                key={group.id}
                group={group}
                isBusy={isBusy}
                onAdd={() => open(group)}
                onDelete={() => setToDelete(group)}
                onRemoveKey={(name) => void change(envKeys.removeVar?.(name))}
                onAddress={(host) => void change(envKeys.saveGroup?.({ id: group.id, label: group.label, host }))}
              />
            ))}
          </ul>
        )}
        {notice && <Notice kind="ok">{notice}</Notice>}
        {error && <Notice kind="bad">{error}</Notice>}
        {target ? (
          <AddKeysForm
            key={target === "new" ? "" : target.id}
            target={target === "new" ? null : target}
            isBusy={isBusy}
            canSave={hasKeyStore && !isBusy}
            onSave={(keys, text) => void importText(keys, text)}
            onImportFile={(keys) => void importEnvFile(keys)}
            onCancel={() => open(null)}
          />
        ) : (
          <Button variant="ghost" disabled={!hasKeyStore} onClick={() => open("new")}>
            <Plus className="i" /> Add API keys
          </Button>
        )}
      </div>
      <ConfirmDialog
        open={toDelete !== null}
        title={`Delete ${toDelete?.label}?`}
        message={`Its ${countOf(toDelete?.vars.length ?? 0, "saved key")} ${toDelete?.vars.length === 1 ? "is" : "are"} removed from this computer. Anything using them stops working.`}
        confirmLabel="Delete"
        danger
        onConfirm={() => toDelete && void change(envKeys.removeGroup?.(toDelete.id))}
        onClose={() => setToDelete(null)}
      />
    </TitledBlock>
  )
}

/** Keys that were left out for the same reason share its sentence. */
function describeImport({ saved, skipped }: KeyImportResult): string {
  const done = `Saved ${countOf(saved.length, "key")}.`
  if (skipped.length === 0) return done
  const namesByReason = new Map<string, string[]>()
  for (const { name, reason } of skipped) {
    const sentence = reason.includes(name) ? reason.replace(name, "…") : `…: ${reason}`
    namesByReason.set(sentence, [...(namesByReason.get(sentence) ?? []), name])
  }
  const reasons = [...namesByReason].map(([sentence, names]) => sentence.replace("…", names.join(", ")))
  return `${done} ${skipped.length} skipped. ${reasons.join(" ")}`
}
