import { Check, Plus } from "lucide-react"
import { useEffect, useMemo, useRef, useState } from "react"
import { Button, cx, Spinner, TextBox } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { useUnsaved } from "../../state/unsaved/useUnsaved.ts"

const STANDING_INSTRUCTIONS_MAX_CHARS = 8_000
const SAVED_MARK_MS = 2_000

const STANDING_INSTRUCTION_EXAMPLES = [
  "Always show me a preview in the Library before publishing anything to the live site.",
  "Write in British English, and never use the word “leverage”.",
  "When you cite a case, always include the docket number.",
  "I am not a developer. Explain things in plain words and never ask me to run a command.",
]

export function StandingInstructionsEditor() {
  const isSignedIn = useAppStore((state) => state.account !== null)
  if (isSignedIn) return <Editor />
  return (
    <p className="faint">
      Sign in to set standing instructions — they are saved to your account, so they apply wherever you sign in.
    </p>
  )
}

function Editor() {
  const accountId = useAppStore((state) => state.account?.id ?? "")
  const saved = useAppStore((state) => state.account?.customInstructions ?? "")
  const hasTeam = useAppStore((state) => Boolean(state.account?.orgConfig))
  const field = useRef<HTMLTextAreaElement>(null)
  const stored = useMemo(() => ({ text: saved }), [saved])
  const { form, isEdited: isChanged, change, discard, save: saveForm } = useUnsaved(`instructions:${accountId}`, stored)
  const { text } = form
  const [progress, setProgress] = useState<"saving" | "saved" | null>(null)

  const excess = text.length - STANDING_INSTRUCTIONS_MAX_CHARS
  const canSave = isChanged && progress !== "saving" && excess <= 0

  useEffect(() => {
    if (progress !== "saved") return
    const timer = setTimeout(setProgress, SAVED_MARK_MS, null)
    return () => clearTimeout(timer)
  }, [progress])

  const save = async () => {
    if (!canSave) return
    setProgress("saving")
    const { saveCustomInstructions, pushToast } = useAppStore.getState()
    const isSaved = await saveForm(async () => {
      const answer = await saveCustomInstructions(text)
      if (!answer.ok) pushToast({ kind: "warn", text: answer.error || "Could not save your instructions." })
      return answer.ok ? form : null
    })
    setProgress(isSaved ? "saved" : null)
  }
  const append = (idea: string) => {
    change({ text: text.trim() ? `${text.trimEnd()}\n${idea}` : idea })
    field.current?.focus()
  }

  return (
    <div className="stack instructions">
      <label className={cx("field area", { bad: excess > 0 })}>
        <TextBox
          ref={field}
          rows={6}
          spellCheck
          aria-label="Your instructions"
          placeholder="For example: always show me a preview before publishing anything to the live site."
          value={text}
          onChange={({ currentTarget }) => change({ text: currentTarget.value })}
          onKeyDown={(event) => {
            if (event.key === "Enter" && (event.ctrlKey || event.metaKey)) void save()
          }}
        />
      </label>
      <div className="buttons">
        <Button variant={isChanged ? "primary" : "ghost"} disabled={!canSave} onClick={() => void save()}>
          {progress === "saving" && <Spinner />}
          {progress === "saved" && <Check className="i" />}
          {progress === "saving" ? "Saving…" : isChanged && progress !== "saved" ? "Save instructions" : "Saved"}
        </Button>
        {isChanged && progress !== "saving" && (
          <Button variant="subtle" onClick={discard}>
            Discard changes
          </Button>
        )}
        <small className={cx("counter", { error: excess > 0 })}>
          {excess > 0
            ? `${excess.toLocaleString()} over the limit`
            : text && `${text.length.toLocaleString()} / ${STANDING_INSTRUCTIONS_MAX_CHARS.toLocaleString()}`}
        </small>
      </div>
      <small className="text-ink-3">
        Sent with every message, so shorter is cheaper as well as clearer. They add to the assistant's own rules rather
        than replacing them, and cannot override its safety rules{hasTeam && " or your team's guidance"}.
      </small>
      {saved === "" && (
        <div className="ideas">
          <h3 className="field-name">Ideas</h3>
          {STANDING_INSTRUCTION_EXAMPLES.map((idea) => (
            <button key={idea} type="button" className="item" onClick={() => append(idea)}>
              <Plus className="i i14" />
              <span>{idea}</span>
            </button>
          ))}
        </div>
      )}
    </div>
  )
}
