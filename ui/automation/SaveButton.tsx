import { Button } from "../kit/index.ts"

interface SaveButtonProps {
  isDirty: boolean
  onSave: () => void
  /** Why it cannot be saved yet. */
  problem?: string | null
  isBusy?: boolean
}

export function SaveButton({ isDirty, onSave, problem = null, isBusy = false }: SaveButtonProps) {
  return (
    <Button
      variant={isDirty && !problem ? "primary" : "ghost"}
      size="sm"
      disabled={!isDirty || problem !== null || isBusy}
      title={problem ?? undefined}
      onClick={onSave}
    >
      {isDirty ? (problem ?? "Save") : "Saved"}
    </Button>
  )
}
