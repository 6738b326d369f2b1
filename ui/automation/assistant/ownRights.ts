import type { Chat } from "../../../common/records/chat.ts"
import type { PermissionMode } from "../../../common/records/tools.ts"
import { permissionModeOf } from "../../../common/tools/permissionModeOf.ts"
import { cliAccessOf, cliEnginesAvailable } from "../../models/engines.ts"
import { workingFolder } from "../../state/folders.ts"
import { useAppStore } from "../../state/store.ts"
import { decideToolPermission, leadsOutsideFolder, needsApprovalInAuto } from "../../tools/permissions.ts"
import type { AssistantToolContext } from "./assistantTool.ts"

// What an agent sets going elsewhere (in a terminal, another chat, a routine) may do no more than the agent itself,
// unless the user agrees.

const FREEDOM: Readonly<Record<PermissionMode, number>> = { plan: 0, readonly: 1, review: 1, auto: 2, bypass: 3 }

export const isFreer = (mode: PermissionMode, than: PermissionMode): boolean => FREEDOM[mode] > FREEDOM[than]

/** How freely the agent of a chat really works. */
export function rightsOf(chat: Pick<Chat, "engine" | "cliPlanMode" | "permissionMode"> | undefined): PermissionMode {
  const runsCli = chat?.engine && cliEnginesAvailable(useAppStore.getState().account)
  return runsCli ? cliAccessOf(chat.engine, chat) : permissionModeOf(chat)
}

/** Text for a terminal is a command like any other. */
export const commandNeedsConsent = ({ permissionMode }: AssistantToolContext, command: string): boolean =>
  decideToolPermission(permissionMode, "run_shell", { command }, null) !== "allow"

/** The card's first line, for commands that ask in every mode but full access. */
export const dangerNote = (commands: readonly string[]): string =>
  commands.some((command) => needsApprovalInAuto("run_shell", { command })) ? "This deletes data.\n\n" : ""

/** Whether a folder really lies outside the calling chat's. The Assistant has none: its own are those of the projects. */
export async function isForeignFolder(
  { chatId, permissionMode }: AssistantToolContext,
  folder: string,
): Promise<boolean> {
  if (!folder || permissionMode === "bypass") return false
  // Any other would be read from wherever the application was started.
  if (!/^(?:[\\/]|[a-z]:)/i.test(folder)) return true
  const state = useAppStore.getState()
  const own = state.chats[chatId]?.isAssistant ? state.projects.map(({ path }) => path) : [workingFolder(state, chatId)]
  for (const root of own) if (root && !(await leadsOutsideFolder("run_shell", { cwd: folder }, root))) return false
  return true
}

/** To hand out such a folder is asked like what cannot be undone. */
export const riskOfFolder = async (context: AssistantToolContext, folder: string) =>
  (await isForeignFolder(context, folder)) ? "destructive" : "write"
