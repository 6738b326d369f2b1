import "./personalModel.css"
import { ChevronDown } from "lucide-react"
import type { ModelInfo } from "../../../common/records/models.ts"
import { useAppStore } from "../../state/store.ts"
import { PickerButton } from "../pickers/PickerButton.tsx"
import { PersonalModelPanel } from "./PersonalModelPanel.tsx"

export function ConfigureButton({ row }: { row: ModelInfo }) {
  const name = useAppStore((state) => state.vrel[row.id]?.name)
  const isImproving = useAppStore((state) => state.vrel[row.id]?.improving_now === true)
  return (
    <PickerButton
      title={`Configure ${name || "Vrel"}`}
      menuWidth={312}
      menuRole="dialog"
      menu={(close) => <PersonalModelPanel row={row} onClose={close} />}
    >
      {isImproving && <i className="improving-dot" />}
      <span>Configure</span>
      <ChevronDown className="i i12" />
    </PickerButton>
  )
}
