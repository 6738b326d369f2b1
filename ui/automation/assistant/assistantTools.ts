import { messageOf } from "../../../common/failure.ts"
import { ASSISTANT_CHAT_ID } from "../../../common/records/workspace.ts"
import { toolFailure, toolSuccess } from "../../../common/tools/result.ts"
import type { PageTool } from "../../tools/registry.ts"
import type { WorkspaceCardData } from "../workspaceCards/workspaceCard.ts"
import { changeSetting, manageLibrary, navigate } from "./appTools.ts"
import type { AssistantTool } from "./assistantTool.ts"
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
const tools: readonly AssistantTool[] = [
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
const toolByName = new Map(tools.map((tool) => [tool.schema.function.name, tool]))

export const assistantToolSchemas = tools.map(({ schema }) => schema)

export const assistantTools: PageTool = {
  schemas: assistantToolSchemas,
  async run(name, args, { chatId, run }) {
    const tool = toolByName.get(name)
    // No other chat is told of them, and none may use them by guessing a name.
    if (!tool || chatId !== ASSISTANT_CHAT_ID) return undefined
    const showCard = (card: WorkspaceCardData) => run.reply.addSegment({ kind: "workspace", card: { ...card } })
    try {
      return toolSuccess(await tool.run(args, { chatId, showCard }))
    } catch (error) {
      return toolFailure(messageOf(error))
    }
  },
}
