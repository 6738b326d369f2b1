import { Telescope } from "lucide-react"
import { memo } from "react"
import { MenuGroup, MenuItem } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { PickerButton } from "./PickerButton.tsx"

const depths = [
  { value: null, label: "Off", hint: "Answers as usual" },
  { value: "low", label: "Low", hint: "Sends out helpers to read and search" },
  { value: "high", label: "High", hint: "One long, careful pass over the whole folder" },
  { value: "max", label: "Max", hint: "Three models research, check and judge" },
] as const

/** A deeper pass for the next message alone. */
export const DeepDivePicker = memo(function DeepDivePicker({ chatId }: { chatId: string }) {
  const stored = useAppStore((state) => state.chats[chatId]?.deepDive)
  const setDepth = useAppStore((state) => state.setChatDeepDive)
  // Older chats have another word for the deepest.
  const depth = stored === "chain" ? "max" : (stored ?? null)
  const chosen = depths.find(({ value }) => value === depth) ?? depths[0]
  return (
    <PickerButton
      title="Deep Dive"
      chosen={chosen.label}
      iconOnly
      active={chosen.value !== null}
      menuWidth={288}
      menu={(close) => (
        <MenuGroup label="For the next message">
          {depths.map(({ value, label, hint }) => (
            <MenuItem
              key={label}
              hint={hint}
              checked={value === chosen.value}
              onClick={() => {
                setDepth(chatId, value)
                close()
              }}
            >
              {label}
            </MenuItem>
          ))}
        </MenuGroup>
      )}
    >
      <Telescope className="i" />
    </PickerButton>
  )
})
