import type { ReactNode } from "react"
import type { Settings } from "../../../common/records/settings.ts"
import { Toggle } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

/** The settings that are either on or off. */
type Switch = {
  [Field in keyof Settings]-?: Settings[Field] extends boolean | undefined ? Field : never
}[keyof Settings]

interface SettingToggleProps {
  field: Switch
  children: ReactNode
  /** A small explanation. */
  note?: ReactNode
  /** The switch is on while the setting is off. */
  inverted?: boolean
}

export function SettingToggle({ field, children, note, inverted = false }: SettingToggleProps) {
  const isOn = useAppStore((state) => (state.settings[field] ?? false) !== inverted)
  const { patchSettings } = useAppStore.getState()
  return (
    <Toggle
      checked={isOn}
      onChange={(next) => patchSettings({ [field]: next !== inverted })}
      label={
        <>
          {children}
          {note && <small>{note}</small>}
        </>
      }
    />
  )
}
