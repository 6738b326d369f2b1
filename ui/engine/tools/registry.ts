import { textOf } from "../../../common/json.ts"
import { assistantTools } from "../../automation/assistant/assistantTools.ts"
import { runWorkflow } from "../../automation/workflows/runWorkflowTool.ts"
import { getBridge } from "../../bridge.ts"
import { autopilotTools } from "../../computer/autopilotTools.ts"
import { browserTools } from "../../computer/browserTools.ts"
import { desktopTools } from "../../computer/desktopTools.ts"
import { addHelperCost } from "../../state/chatCost.ts"
import { appSpaceTools } from "../../tools/appSpace.ts"
import { brainTools } from "../../tools/brain.ts"
import { runViewArtifact, viewArtifactSchema } from "../../tools/viewArtifact.ts"
import { runWebSearch, webSearchSchema } from "../../tools/webSearch.ts"
import { subAgents } from "../agents/subAgentsTool.ts"
import { corpusExtract } from "../corpus/corpusExtract.ts"
import { askLinkedChat } from "./askLinkedChat.ts"
import { askUser } from "./askUser.ts"
import { desktopSetup } from "./desktopSetup.ts"
import type { PageTool } from "./pageTool.ts"
import { plan } from "./plan.ts"
import { requestSignIn } from "./requestSignIn.ts"
import { suggestTask } from "./suggestTask.ts"
import { todoWrite } from "./todoWrite.ts"
import { uploads } from "./uploads.ts"

export const pageTools: readonly PageTool[] = [
  appSpaceTools,
  askLinkedChat,
  askUser,
  autopilotTools,
  assistantTools,
  brainTools,
  browserTools,
  corpusExtract,
  desktopSetup,
  desktopTools,
  plan,
  requestSignIn,
  runWorkflow,
  subAgents,
  suggestTask,
  todoWrite,
  uploads,
  {
    schemas: [viewArtifactSchema],
    run: (_name, args, { artifacts }) =>
      runViewArtifact(args, artifacts(), getBridge()?.captureArtifact, getBridge()?.library?.read),
  },
  {
    schemas: [webSearchSchema],
    run: (_name, args, { chatId }) => runWebSearch(textOf(args.query), (costUsd) => addHelperCost(chatId, costUsd)),
  },
]

const toolByName = new Map(
  pageTools.flatMap((tool) => tool.schemas.map((schema) => [schema.function.name, tool] as const)),
)

/** The family that answers a name; nothing for a tool of the host. */
export const pageToolFor = (name: string): PageTool | undefined => toolByName.get(name)
