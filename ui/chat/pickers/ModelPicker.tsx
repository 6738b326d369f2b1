import { ChevronDown } from "lucide-react"
import { memo } from "react"
import { useShallow } from "zustand/react/shallow"
import { useAppStore } from "../../state/store.ts"
import { ModelMenu } from "./ModelMenu.tsx"
import { chosenModel } from "./modelGroups.ts"
import { PickerButton } from "./PickerButton.tsx"

export interface ModelPickerProps {
  /** The id of the chosen model. */
  value: string
  onChange: (modelId: string) => void
}

export const ModelPicker = memo(function ModelPicker({ value, onChange }: ModelPickerProps) {
  const lists = useAppStore(useShallow(({ models, byoModels, orAllModels }) => ({ models, byoModels, orAllModels })))
  const name = chosenModel(value, lists)?.name ?? value
  return (
    <PickerButton
      title="Model"
      chosen={name}
      menuWidth={432}
      menuClassName="models"
      menuRole="dialog"
      menu={(close) => (
        <ModelMenu
          value={value}
          lists={lists}
          onPick={(id) => {
            onChange(id)
            close()
          }}
        />
      )}
    >
      <b>{name}</b>
      <ChevronDown className="i i12" />
    </PickerButton>
  )
})
