import { KeyRound } from "lucide-react"
import { Button, type ButtonProps, EmptyState, Notice } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { useLacksModel } from "./useLacksModel.ts"

/** What somebody who has just signed up does first. */
export function AddModelKey() {
  return (
    <EmptyState icon={<KeyRound className="i" />} title="Add a model key" action={<AddKeyButton />}>
      Chats run on your own account with OpenAI, Anthropic, OpenRouter or another provider.
    </EmptyState>
  )
}

/** Stands above the message box while nothing could answer a message. */
export function MissingModelNotice({ chatId }: { chatId: string }) {
  const lacksModel = useLacksModel(chatId)
  if (!lacksModel) return null
  return (
    <div className="mb-2">
      <Notice kind="warn" action={<AddKeyButton size="sm" />}>
        No model can answer yet.
      </Notice>
    </div>
  )
}

function AddKeyButton({ size }: Pick<ButtonProps, "size">) {
  return (
    <Button size={size} onClick={() => useAppStore.getState().openModelSettings()}>
      Add a key
    </Button>
  )
}
