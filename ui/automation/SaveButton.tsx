import { Button } from "../shell/kit/index.ts"

export function SaveButton({ isDirty, onSave }: { isDirty: boolean; onSave: () => void }) {
  return (
    <Button variant={isDirty ? "primary" : "ghost"} size="sm" disabled={!isDirty} onClick={onSave}>
      {isDirty ? "Save" : "Saved"}
    </Button>
  )
}
