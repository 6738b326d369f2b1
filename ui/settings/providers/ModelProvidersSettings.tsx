import { Cpu, Plus, RefreshCw, Trash2 } from "lucide-react"
import { useEffect, useState } from "react"
import { countOf } from "../../../common/countOf.ts"
import type { ProviderCatalogEntry, SavedKeyGroupListing } from "../../../common/records/credentials.ts"
import { getBridge } from "../../bridge.ts"
import { Button, ConfirmDialog, IconButton, Notice, Spinner, TitledBlock } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { Entry } from "../Entry.tsx"
import { keyStoreName, NoKeyStore } from "../keyStore.tsx"
import { accepted, usePanelTask } from "../panelTask.ts"
import { ConnectProviderForm, type NewProvider } from "./ConnectProviderForm.tsx"
import { connectModelProvider } from "./connectModelProvider.ts"
import { StartChatButton } from "./StartChatButton.tsx"

/** The accounts at model providers whose models the user runs on keys of their own. */
export function ModelProvidersSettings() {
  const { envKeys } = getBridge() ?? {}
  const byoModels = useAppStore((state) => state.byoModels)
  const { refreshByoModels } = useAppStore.getState()
  const { running, error, setError, run } = usePanelTask<"load" | "save" | "refresh" | "drop">()
  const [catalog, setCatalog] = useState<readonly ProviderCatalogEntry[]>([])
  const [accounts, setAccounts] = useState<readonly SavedKeyGroupListing[] | null>(null)
  const [hasKeyStore, setHasKeyStore] = useState(true)
  const [notice, setNotice] = useState<{ readonly kind: "ok" | "warn"; readonly text: string } | null>(null)
  /** An account whose models can be tried now. */
  const [connected, setConnected] = useState<SavedKeyGroupListing | null>(null)
  const [isConnecting, setIsConnecting] = useState(false)
  const [providerId, setProviderId] = useState("openai")
  const [toRemove, setToRemove] = useState<SavedKeyGroupListing | null>(null)

  const load = async () => {
    const [listed, offered] = await Promise.all([envKeys?.list?.(), envKeys?.providerCatalog?.()])
    if (offered?.ok) setCatalog(offered.providers)
    const { groups, available } = accepted(listed, "Could not read your saved keys.")
    const found = groups.filter(({ provider }) => provider)
    setAccounts(found)
    setHasKeyStore(available !== false)
    return { isNew: found.length === 0 && available !== false }
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the panel is first shown
  useEffect(() => {
    if (!envKeys) return
    void refreshByoModels()
    void run("load", async () => {
      // Whoever has no account yet came to connect one.
      if ((await load()).isNew) setIsConnecting(true)
    })
  }, [])

  if (!envKeys) {
    return <TitledBlock title="Model providers">Model providers are in the desktop app.</TitledBlock>
  }

  const begin = () => {
    setError("")
    setNotice(null)
    setConnected(null)
  }
  const connect = (wanted: NewProvider) => {
    begin()
    return run("save", async () => {
      const account = await connectModelProvider(wanted)
      setIsConnecting(false)
      await load()
      await refreshByoModels()
      const models = useAppStore.getState().byoModels.filter(({ byo }) => byo?.group === account.id).length
      const problem = models > 0 ? "" : await problemOf(account)
      setNotice({ kind: models > 0 ? "ok" : "warn", text: problem || describeConnected(account.label, models) })
      if (models > 0) setConnected(account)
    })
  }
  const refreshProviderModels = () => {
    begin()
    return run("refresh", async () => {
      await envKeys.refreshCatalog?.()
      // One provider that does not answer does not stop the others.
      for (const { id } of accounts ?? []) await envKeys.providerModels?.(id, true).catch(() => {})
      await refreshByoModels()
      const found = countOf(useAppStore.getState().byoModels.length, "model")
      setNotice({ kind: "ok", text: `Refreshed — ${found} across your accounts.` })
    })
  }
  const remove = ({ id }: SavedKeyGroupListing) => {
    begin()
    return run("drop", async () => {
      const removed = await envKeys.removeGroup?.(id)
      await load()
      await refreshByoModels()
      accepted(removed, "That account could not be removed.")
    })
  }

  return (
    <TitledBlock
      title="Model providers"
      desc={`Run models on your own account with a provider: paste its API key, and its models appear in your model menu under “My models”. The key is encrypted with your ${keyStoreName()} and stays on this computer; it is sent to the provider it belongs to and nowhere else, and the assistant can use it in scripts but cannot read it.`}
    >
      <div className="stack">
        {!hasKeyStore && (
          <NoKeyStore what="keys">
            {" "}
            Without one, start Pelmora with the provider’s address in <code>PMR_MODEL_BASE</code> and its key in{" "}
            <code>PMR_MODEL_KEY</code>.
          </NoKeyStore>
        )}
        {accounts === null && !error && <p className="faint late">Loading…</p>}
        {accounts?.length === 0 && !isConnecting && <p className="faint">No accounts connected.</p>}
        {accounts && accounts.length > 0 && (
          <ul className="entries">
            {accounts.map((account) => (
              <Entry
                key={account.id}
                icon={<Cpu className="i" />}
                name={account.label}
                mark={<ProviderTag account={account} catalog={catalog} />}
                detail={
                  <>
                    {account.vars.map(({ name, tail }) => (
                      <code key={name}>
                        {name} ••••{tail}
                      </code>
                    ))}
                    {account.vars.some(({ isUnreadable }) => isUnreadable) ? (
                      <span className="text-warn">cannot be read on this computer: connect it again</span>
                    ) : !catalog.some(({ id }) => id === account.provider) ? (
                      <span className="text-warn">provider no longer supported</span>
                    ) : (
                      <ModelCount count={byoModels.filter(({ byo }) => byo?.group === account.id).length} />
                    )}
                  </>
                }
                actions={
                  <IconButton title="Remove this account" danger onClick={() => setToRemove(account)}>
                    <Trash2 className="i" />
                  </IconButton>
                }
              />
            ))}
          </ul>
        )}
        {notice && (
          <Notice kind={notice.kind} action={connected && <StartChatButton account={connected} />}>
            {notice.text}
          </Notice>
        )}
        {error && <Notice kind="bad">{error}</Notice>}
        {isConnecting ? (
          <ConnectProviderForm
            catalog={catalog}
            providerId={providerId}
            onProviderChange={setProviderId}
            canSave={hasKeyStore && running === null}
            isSaving={running === "save"}
            onConnect={(wanted) => void connect(wanted)}
            onCancel={() => setIsConnecting(false)}
          />
        ) : (
          <div className="buttons">
            <Button
              variant="ghost"
              disabled={!hasKeyStore}
              onClick={() => {
                begin()
                setIsConnecting(true)
              }}
            >
              <Plus className="i" /> Add a provider
            </Button>
            {accounts && accounts.length > 0 && (
              <Button
                variant="subtle"
                title="Ask each provider for its models again, and re-read their prices and reasoning levels"
                disabled={running !== null}
                onClick={() => void refreshProviderModels()}
              >
                {running === "refresh" ? <Spinner /> : <RefreshCw className="i" />} Refresh models
              </Button>
            )}
            {byoModels.length > 0 && (
              <small className="icon-line">
                <Cpu className="i i14" /> {byoModels.length} in your model menu
              </small>
            )}
          </div>
        )}
      </div>
      <ConfirmDialog
        open={toRemove !== null}
        title={`Remove ${toRemove?.label}?`}
        message="Its key is deleted from this computer and its models leave your model menu. Chats set to one of them fall back to your default model."
        confirmLabel="Remove"
        danger
        onConfirm={() => toRemove && void remove(toRemove)}
        onClose={() => setToRemove(null)}
      />
    </TitledBlock>
  )
}

/** Why its models can't be listed; "" when there are none. */
async function problemOf({ id, label }: SavedKeyGroupListing): Promise<string> {
  const listed = await getBridge()?.envKeys?.providerModels?.(id)
  return listed && !listed.ok ? `The key is saved, but ${label} did not list its models: ${listed.error}` : ""
}

function describeConnected(name: string, models: number): string {
  if (models === 0) {
    return `${name} is connected, but it listed no models. Check that the key is active and has API access.`
  }
  return `${name} is connected — ${countOf(models, "model")} ${models === 1 ? "is" : "are"} now in your model menu under “My models”.`
}

interface ProviderTagProps {
  account: SavedKeyGroupListing
  catalog: readonly ProviderCatalogEntry[]
}

/** Whose models they are, unless the name says it. */
function ProviderTag({ account: { provider, label }, catalog }: ProviderTagProps) {
  const name = catalog.find(({ id }) => id === provider)?.label ?? provider
  return name !== label && <span className="tag">{name}</span>
}

function ModelCount({ count }: { count: number }) {
  return count > 0 ? (
    <span className="text-accent-ink">{countOf(count, "model")}</span>
  ) : (
    <span className="text-warn">no models listed</span>
  )
}
