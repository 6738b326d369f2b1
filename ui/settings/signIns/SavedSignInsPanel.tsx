import { KeyRound, Pencil, Plus, Trash2, X } from "lucide-react"
import { useEffect, useState } from "react"
import type { SavedSignInListing, SignInInput } from "../../../common/records/credentials.ts"
import { getBridge } from "../../bridge.ts"
import { Button, ConfirmDialog, IconButton, Notice } from "../../kit/index.ts"
import { lastUsedPhrase } from "../dayPhrases.ts"
import { Entry } from "../Entry.tsx"
import { NoKeyStore } from "../keyStore.tsx"
import { accepted, usePanelTask } from "../panelTask.ts"
import { SignInForm } from "./SignInForm.tsx"

/** Passwords go in here and are never shown: the host lists everything about a sign-in but its password. */
export function SavedSignInsPanel() {
  const { secrets } = getBridge() ?? {}
  const { running, error, setError, run } = usePanelTask()
  const [signIns, setSignIns] = useState<readonly SavedSignInListing[] | null>(null)
  const [hasKeyStore, setHasKeyStore] = useState(true)
  /** The name of the sign-in that is being edited, or "" for a new one. */
  const [open, setOpen] = useState<string | null>(null)
  const [toDelete, setToDelete] = useState<SavedSignInListing | null>(null)

  const load = async () => {
    const answer = accepted(await secrets?.list?.(), "Could not read your saved sign-ins.")
    setSignIns(answer.secrets ?? [])
    setHasKeyStore(answer.available !== false)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the panel is first shown
  useEffect(() => {
    if (secrets) void run("work", load)
  }, [])

  if (!secrets) return <p className="faint">Saved sign-ins are in the desktop app.</p>

  const show = (name: string | null) => {
    setOpen(name)
    setError("")
  }
  const save = async (input: SignInInput) => {
    const isSaved = await run("work", async () => {
      accepted(await secrets.save?.(input), "That could not be saved.")
    })
    if (!isSaved) return
    show(null)
    await run("work", load)
  }
  const remove = ({ name }: SavedSignInListing) =>
    run("work", async () => {
      const answer = await secrets.remove?.(name)
      await load()
      accepted(answer, "That could not be deleted.")
    })

  return (
    <div className="stack">
      {!hasKeyStore && <NoKeyStore what="passwords" />}
      {signIns === null && !error && <p className="faint late">Loading…</p>}
      {signIns?.length === 0 && open === null && (
        <p className="faint">
          Nothing saved yet. Add one here, or let the assistant ask you when it reaches a sign-in page — it will show
          you a box to type it into.
        </p>
      )}
      {signIns && signIns.length > 0 && (
        <ul className="entries">
          {signIns.map((signIn) => (
            <Entry
              key={signIn.name}
              icon={<KeyRound className="i" />}
              name={signIn.label}
              detail={describe(signIn)}
              actions={
                <>
                  <IconButton
                    title="Change the account, the password, or where it can be used"
                    active={open === signIn.name}
                    onClick={() => show(open === signIn.name ? null : signIn.name)}
                  >
                    {open === signIn.name ? <X className="i" /> : <Pencil className="i" />}
                  </IconButton>
                  <IconButton title="Delete" danger onClick={() => setToDelete(signIn)}>
                    <Trash2 className="i" />
                  </IconButton>
                </>
              }
            >
              {open === signIn.name && (
                <SignInForm
                  signIn={signIn}
                  isBusy={running !== null}
                  hasKeyStore={hasKeyStore}
                  onSave={(input) => void save(input)}
                  onCancel={() => show(null)}
                />
              )}
            </Entry>
          ))}
        </ul>
      )}
      {error && <Notice kind="bad">{error}</Notice>}
      {open === "" ? (
        <SignInForm
          signIn={null}
          labels={signIns?.map(({ label }) => label)}
          isBusy={running !== null}
          hasKeyStore={hasKeyStore}
          onSave={(input) => void save(input)}
          onCancel={() => show(null)}
        />
      ) : (
        <Button variant="ghost" disabled={!hasKeyStore} onClick={() => show("")}>
          <Plus className="i" /> Add a sign-in
        </Button>
      )}
      <ConfirmDialog
        open={toDelete !== null}
        title={`Delete the saved sign-in for ${toDelete?.label}?`}
        confirmLabel="Delete"
        danger
        onConfirm={() => toDelete && void remove(toDelete)}
        onClose={() => setToDelete(null)}
      />
    </div>
  )
}

function describe({ username, scope, uses, lastUsedAt }: SavedSignInListing): string {
  const where = scope ? `only used on ${scope}` : "used anywhere"
  const last = lastUsedPhrase(lastUsedAt)
  const used = uses > 0 ? `used ${uses === 1 ? "once" : `${uses} times`}${last && `, last ${last}`}` : "not used yet"
  return [username, where, used].filter(Boolean).join(" · ")
}
