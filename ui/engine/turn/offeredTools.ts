import { isRecord, listOf } from "../../../common/json.ts"
import type { Chat } from "../../../common/records/chat.ts"
import type { ToolSchema } from "../../../common/records/models.ts"
import { uploadSchemas } from "../../account/uploadTools.ts"
import { assistantToolSchemas } from "../../automation/assistant/assistantTools.ts"
import { ROUTINE_TOOLS } from "../../automation/routines/routineToolSchemas.ts"
import { runWorkflowSchema } from "../../automation/workflows/runWorkflowTool.ts"
import { WORKFLOW_TOOLS } from "../../automation/workflows/workflowToolSchemas.ts"
import { getBridge } from "../../bridge.ts"
import { autopilotToolSchemas, hasAutopilotBridge } from "../../computer/autopilotTools.ts"
import { offeredComputerTools } from "../../computer/offeredComputerTools.ts"
import { fileToolsAvailable } from "../../models/orgPolicy.ts"
import { linkedChatsOf } from "../../state/links.ts"
import { orgAutoConnectAppIds } from "../../state/newChat.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { appSpaceTools } from "../../tools/appSpace.ts"
import { brainTools } from "../../tools/brain.ts"
import { noteServers } from "../../tools/serverNames.ts"
import { isInteractive, viewArtifactSchema } from "../../tools/viewArtifact.ts"
import { webSearchSchema } from "../../tools/webSearch.ts"
import { subAgentsSchema } from "../agents/subAgentsSchema.ts"
import { corpusExtractSchema } from "../corpus/corpusExtractSchema.ts"
import { appProvisionSchema } from "../tools/appProvisionSchema.ts"
import { ASK_LINKED_CHAT_TOOL } from "../tools/askLinkedChat.ts"
import { askUserSchema } from "../tools/askUser.ts"
import { planToolSchema } from "../tools/plan.ts"
import { suggestTaskSchema } from "../tools/suggestTask.ts"
import { todoWriteSchema } from "../tools/todoWrite.ts"

type Offer = readonly ToolSchema[] | false | undefined

/**
 * The tools that a turn offers beside the host's. Each group has its condition; the order is kept, because providers
 * reuse what they have read of a request only up to the first difference.
 */
export async function offeredTools(
  chat: Chat,
  isPersonalModel: boolean,
  isUnattended = false,
): Promise<readonly ToolSchema[]> {
  const bridge = getBridge()
  const { chats, account, serverOffers } = useAppStore.getState()
  const signedIn = account !== null
  const groups: readonly Offer[] = [
    [askUserSchema, suggestTaskSchema, todoWriteSchema, webSearchSchema, appProvisionSchema],
    Boolean(bridge?.captureArtifact) && chat.artifacts.some(isInteractive) && [viewArtifactSchema],
    await offeredComputerTools(),
    chat.isAssistant && assistantToolSchemas,
    !isPersonalModel && WORKFLOW_TOOLS,
    !isPersonalModel && ROUTINE_TOOLS,
    // Also without a saved workflow: the turn may make the first one.
    !isPersonalModel && fileToolsAvailable() && [runWorkflowSchema],
    [subAgentsSchema],
    chat.deepDive === "low" && [corpusExtractSchema],
    [planToolSchema],
    hasAutopilotBridge(bridge?.autopilot) && autopilotToolSchemas,
    linkedChatsOf(chat, chats).length > 0 && [ASK_LINKED_CHAT_TOOL],
    signedIn && uploadSchemas(serverOffers.otherComputers),
    signedIn && appSpaceTools.schemas,
    signedIn && brainTools.schemas,
    ...(await Promise.all([userServerTools(isUnattended), connectedAppTools(chat)])),
  ]
  return groups.flatMap((group) => group || [])
}

async function userServerTools(isUnattended: boolean): Promise<readonly ToolSchema[]> {
  const schemas = schemasIn(await quietly(getBridge()?.mcp?.pmrToolSchemas?.(isUnattended)))
  noteServers(schemas)
  return schemas
}

async function connectedAppTools({ activeConnectors = [] }: Chat): Promise<readonly ToolSchema[]> {
  const apps = [...new Set([...activeConnectors, ...orgAutoConnectAppIds(useAppStore.getState())])]
  return apps.length ? schemasIn(await quietly(getBridge()?.connectors?.toolSchemas?.(apps))) : []
}

/** The answers come from servers, as a list or as a record that holds one. */
function schemasIn(answer: unknown): readonly ToolSchema[] {
  const list = listOf(isRecord(answer) ? answer.tools : answer)
  return list.filter((schema): schema is ToolSchema => isRecord(schema) && isRecord(schema.function))
}
