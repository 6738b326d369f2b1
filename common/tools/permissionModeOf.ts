import { isRecord } from "../json.ts"
import { PERMISSION_MODES, type PermissionMode } from "../records/tools.ts"

/** Takes a chat or a mode. One that is unset or unknown is "auto". */
export function permissionModeOf(chatOrMode: unknown): PermissionMode {
  const mode = isRecord(chatOrMode) ? chatOrMode.permissionMode : chatOrMode
  return PERMISSION_MODES.find((known) => known === mode) ?? "auto"
}
