import { ChevronDown, Gauge } from "lucide-react"
import { memo, type ReactNode } from "react"
import type { EffortLevel } from "../../../common/records/models.ts"
import { MenuGroup, MenuItem, Toggle } from "../../kit/index.ts"
import { hasThinkingSwitch } from "../../models/modelRows.ts"
import { answeringModel } from "../../models/standIns.ts"
import { chosenEffort, effortRows, hasFastMode } from "./effortRows.ts"
import { PickerButton } from "./PickerButton.tsx"
import { useModelLists } from "./useModelLists.ts"

export interface EffortPickerProps {
  /** The id of the model that is to think. */
  model: string
  value: EffortLevel | null | undefined
  /** Null leaves the choice to the model. */
  onChange: (level: EffortLevel | null) => void
  fullWidth?: boolean
  /** Only where one can ask for faster answers. */
  fastMode?: { readonly isOn: boolean; readonly onChange: (isOn: boolean) => void }
}

/** How hard the model thinks. Draws nothing for a model that leaves no choice. */
export const EffortPicker = memo(function EffortPicker({
  model: modelId,
  value,
  onChange,
  fullWidth,
  fastMode,
}: EffortPickerProps) {
  const lists = useModelLists()
  const model = answeringModel(modelId, lists)
  const rows = effortRows(model, lists.orAllModels)
  const isSwitch = rows.length === 0 && hasThinkingSwitch(model, lists.orAllModels)
  const fast = fastMode && hasFastMode(model) ? fastMode : undefined
  if (rows.length === 0 && !isSwitch && !fast) return null

  const thinks = value !== "none"
  const chosen = chosenEffort(value, rows)
  const label = isSwitch ? (thinks ? "On" : "Off") : chosen.label
  const menu = (close: () => void): ReactNode => (
    <>
      <MenuGroup label="Reasoning effort">
        {isSwitch && <Toggle label="Thinking" checked={thinks} onChange={(next) => onChange(next ? null : "none")} />}
        {rows.map((row) => (
          <MenuItem
            key={row.label}
            checked={row === chosen}
            onClick={() => {
              onChange(row.value)
              close()
            }}
          >
            {row.label} {row.value === null && <em>default</em>}
          </MenuItem>
        ))}
      </MenuGroup>
      {fast && (
        <>
          <hr />
          <Toggle
            label={
              <>
                Fast mode<small>Answers sooner, at a higher price</small>
              </>
            }
            checked={fast.isOn}
            onChange={fast.onChange}
          />
        </>
      )}
    </>
  )
  return (
    <PickerButton title="Reasoning effort" chosen={label} menu={menu} menuWidth={220} fullWidth={fullWidth}>
      <Gauge className="i i14" />
      <span>{label}</span>
      {fullWidth && <ChevronDown className="i i12" />}
    </PickerButton>
  )
})
