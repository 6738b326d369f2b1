import { ChevronDown } from "lucide-react"
import { memo } from "react"
import { parseByoModelId } from "../../../common/models/byoModelId.ts"
import { answeringModel } from "../../models/standIns.ts"
import { ModelMenu } from "./ModelMenu.tsx"
import { PickerButton } from "./PickerButton.tsx"
import { useModelLists } from "./useModelLists.ts"

export interface ModelPickerProps {
  /** The id of the chosen model. */
  value: string
  onChange: (modelId: string) => void
}

export const ModelPicker = memo(function ModelPicker({ value, onChange }: ModelPickerProps) {
  const lists = useModelLists()
  const row = answeringModel(value, lists)
  const name = row?.name ?? parseByoModelId(value)?.model ?? value
  return (
    <PickerButton
      title="Model"
      chosen={name}
      menuWidth={432}
      menuClassName="models"
      menuRole="dialog"
      menu={(close) => (
        <ModelMenu
          value={row?.id ?? value}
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
