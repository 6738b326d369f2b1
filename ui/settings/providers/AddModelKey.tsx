import { KeyRound } from "lucide-react"
import { Button, EmptyState, Notice } from "../../shell/kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { useLacksModel } from "./useLacksModel.ts"

/** Stands above the message box while nothing could answer a message. */
export function MissingModelNotice() {
  const lacksModel = useLacksModel()
  return (
    lacksModel && (
      <Notice kind="warn" action={<AddKeyButton />}>
        No model can answer yet.
      </Notice>
    )
  )
}

/** What somebody who has just signed up does first. */
export function AddModelKey() {
  return (
    <EmptyState icon={<KeyRound className="i" />} title="Add a model key" action={<AddKeyButton />}>
      Chats run on your own account with OpenAI, Anthropic, OpenRouter or another provider.
    </EmptyState>
  )
}

function AddKeyButton() {
  return <Button onClick={() => useAppStore.getState().openModelSettings()}>Add a key</Button>
}
