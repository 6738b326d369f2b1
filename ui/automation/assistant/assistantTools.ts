import { messageOf } from "../../../common/failure.ts"
import type { JsonRecord } from "../../../common/json.ts"
import type { ToolResult } from "../../../common/records/tools.ts"
import { ASSISTANT_CHAT_ID } from "../../../common/records/workspace.ts"
import { readGiven } from "../../../common/tools/arguments.ts"
import { permissionModeOf } from "../../../common/tools/permissionModeOf.ts"
import { toolError, toolOk } from "../../../common/tools/result.ts"
import { inOneLine } from "../../../common/tools/visibleText.ts"
import type { PageTool } from "../../engine/tools/pageTool.ts"
import { useAppStore } from "../../state/store.ts"
import { routineTools } from "../routines/routineTools.ts"
import { workflowTools } from "../workflows/workflowTools.ts"
import { changeSetting, manageLibrary, navigate } from "./appTools.ts"
import type { AssistantTool, AssistantToolContext } from "./assistantTool.ts"
import { linkChats } from "./linkChats.ts"
import { manageChats } from "./manageChats.ts"
import { manageGroups } from "./manageGroups.ts"
import { manageProjects } from "./manageProjects.ts"
import { moveChats } from "./moveChats.ts"
import { arrangeWorkspace, spawnChats, spawnTerminals } from "./openPanels.ts"
import { closeTargets, focusTarget, listTargets, readTargets, renameTarget, sendToTargets } from "./panelTools.ts"
import { listModels, readChat, readEvents } from "./readingTools.ts"
import { readLibrary } from "./readLibrary.ts"
import { searchConversations } from "./searchConversations.ts"
import { setChatConfig } from "./setChatConfig.ts"
import { workspaceMap } from "./workspaceMap.ts"

/** With these the docked Assistant operates the workspace. Models are told of them in this order. */
const workspaceTools: readonly AssistantTool[] = [
  readEvents,
  manageChats,
  readChat,
  setChatConfig,
  changeSetting,
  navigate,
  listTargets,
  sendToTargets,
  readTargets,
  spawnTerminals,
  spawnChats,
  closeTargets,
  renameTarget,
  focusTarget,
  workspaceMap,
  searchConversations,
  readLibrary,
  moveChats,
  manageProjects,
  manageGroups,
  linkChats,
  listModels,
  manageLibrary,
  arrangeWorkspace,
]
export const assistantToolSchemas = workspaceTools.map(({ schema }) => schema)

/** The agent of every chat may keep the user's workflows and routines. */
const tools = [...workspaceTools, ...workflowTools, ...routineTools]
const toolByName = new Map(tools.map((tool) => [tool.schema.function.name, tool]))

export const assistantTools: PageTool = {
  schemas: tools.map(({ schema }) => schema),
  run(name, args, { chatId, run }) {
    const { chats, requestBroadcastConfirm } = useAppStore.getState()
    return runAssistantTool(name, args, {
      chatId,
      permissionMode: permissionModeOf(chats[chatId]),
      requestConfirm: async ({ title, targets = [], ...request }) =>
        !run.turn.unattended && requestBroadcastConfirm({ ...request, title: inOneLine(title), targets, chatId }),
      pushCard: (card) => run.reply.addSegment({ kind: "workspace", card: { ...card } }),
      isStopped: run.isAborted,
    })
  },
}

/** Nothing: the name is not one of those that this chat may call. */
async function runAssistantTool(
  name: string,
  args: JsonRecord,
  context: AssistantToolContext,
): Promise<ToolResult | undefined> {
  const tool = toolByName.get(name)
  // No other chat is told of the workspace's tools, and none may use them by guessing a name.
  if (!tool || (context.chatId !== ASSISTANT_CHAT_ID && workspaceTools.includes(tool))) return undefined
  try {
    return toolOk(await tool.run(readGiven(tool.schema, args), context))
  } catch (error) {
    return toolError(messageOf(error))
  }
}
