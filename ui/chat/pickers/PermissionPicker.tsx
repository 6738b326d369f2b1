import { memo } from "react"
import { PERMISSION_MODES, type PermissionMode } from "../../../common/records/tools.ts"
import { permissionModeOf } from "../../../common/tools/permissionModeOf.ts"
import { PERMISSION_MODE_ICONS } from "../../kit/icons/permissionModeIcons.ts"
import { MenuItem } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { permissionModeLabels } from "../../tools/permissions.ts"
import { PickerButton } from "./PickerButton.tsx"

const hints: Readonly<Record<PermissionMode, string>> = {
  plan: "Researches, then waits for you to approve a plan",
  review: "Asks you before every change",
  readonly: "Keeps to reading, asks before any change",
  auto: "Works on its own, asks before what is risky",
  bypass: "Never asks",
}

/** What the agent may do in a chat without asking. */
export const PermissionPicker = memo(function PermissionPicker({ chatId }: { chatId: string }) {
  const mode = useAppStore((state) => permissionModeOf(state.chats[chatId]))
  const setMode = useAppStore((state) => state.setChatPermissionMode)
  const Icon = PERMISSION_MODE_ICONS[mode]
  return (
    <PickerButton
      title="Permissions"
      chosen={permissionModeLabels[mode]}
      menuWidth={320}
      menu={(close) =>
        PERMISSION_MODES.map((choice) => {
          const ChoiceIcon = PERMISSION_MODE_ICONS[choice]
          return (
            <MenuItem
              key={choice}
              icon={<ChoiceIcon className="i" />}
              hint={hints[choice]}
              checked={choice === mode}
              onClick={() => {
                setMode(chatId, choice)
                close()
              }}
            >
              {permissionModeLabels[choice]}
            </MenuItem>
          )
        })
      }
    >
      <Icon className="i i14" />
      <span>{permissionModeLabels[mode]}</span>
    </PickerButton>
  )
})
