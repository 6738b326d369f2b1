import type { CliEngineId } from "../../../common/records/chat.ts"
import { PERMISSION_MODE_ICONS } from "../../kit/icons/permissionModeIcons.ts"
import { MenuItem } from "../../kit/index.ts"
import { CLI_ENGINES, cliAccessOf } from "../../models/engines.ts"
import { useAppStore } from "../../state/store.ts"
import { permissionModeLabels } from "../../tools/permissions.ts"
import { PickerButton } from "./PickerButton.tsx"

/** In place of the chat's permissions, which do not bind a command-line agent: says what does hold. */
export function CliAccess({ chatId, engine }: { chatId: string; engine: CliEngineId }) {
  const { name } = CLI_ENGINES[engine]
  const mode = useAppStore((state) => cliAccessOf(engine, state.chats[chatId] ?? {}))
  const Icon = PERMISSION_MODE_ICONS[mode]
  const hint =
    mode === "plan" ? `${name} proposes changes instead of making them` : `${name} uses its own tools and never asks`
  return (
    <PickerButton
      title="Permissions"
      chosen={permissionModeLabels[mode]}
      menuWidth={320}
      menu={(close) => (
        <MenuItem icon={<Icon className="i" />} hint={hint} checked onClick={close}>
          {permissionModeLabels[mode]}
        </MenuItem>
      )}
    >
      <Icon className="i i14" />
      <span>{permissionModeLabels[mode]}</span>
    </PickerButton>
  )
}
