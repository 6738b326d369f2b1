import { textOf } from "../../../common/json.ts"
import type { ChatArtifact } from "../../../common/records/chat.ts"
import { assistantTools } from "../../automation/assistant/assistantTools.ts"
import { runWorkflow } from "../../automation/workflows/runWorkflowTool.ts"
import { getBridge } from "../../bridge.ts"
import { autopilotTools } from "../../computer/autopilotTools.ts"
import { browserTools } from "../../computer/browserTools.ts"
import { desktopTools } from "../../computer/desktopTools.ts"
import { type AppSpaceContext, appSpaceTools } from "../../tools/appSpace.ts"
import { brainTools } from "../../tools/brain.ts"
import type { ToolFamily } from "../../tools/schemaTool.ts"
import { runViewArtifact, viewArtifactSchema } from "../../tools/viewArtifact.ts"
import { runWebSearch, webSearchSchema } from "../../tools/webSearch.ts"
import { subAgents } from "../agents/subAgentsTool.ts"
import { corpusExtract } from "../corpus/corpusExtract.ts"
import type { EngineRun } from "../turn/engineRun.ts"
import { askLinkedChat } from "./askLinkedChat.ts"
import { askUser } from "./askUser.ts"
import { desktopSetup } from "./desktopSetup.ts"
import { plan } from "./plan.ts"
import { requestSignIn } from "./requestSignIn.ts"
import { suggestTask } from "./suggestTask.ts"
import { todoWrite } from "./todoWrite.ts"
import { uploads } from "./uploads.ts"

/** What a tool that is answered in the page knows of the turn that calls it. */
export interface PageToolContext extends AppSpaceContext {
  readonly chatId: string
  /** "" without a working folder. */
  readonly folder: string
  /** Whether the chat's model can be given sound. */
  readonly hearing: boolean
  /** The team whose Company Brain is used; null for the account's own. */
  readonly brainOrgId: string | null
  artifacts(): readonly ChatArtifact[]
  /** For tools that show cards in the answer, wait for the user or run agents of their own. */
  readonly run: EngineRun
}

/** A family of tools that the page answers itself, so that no call of them reaches the host's tool router. */
export type PageTool = ToolFamily<PageToolContext>

const pageTools: readonly PageTool[] = [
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
    run: (_name, args, { artifacts }) => runViewArtifact(args, artifacts(), getBridge()?.captureArtifact),
  },
  { schemas: [webSearchSchema], run: (_name, args) => runWebSearch(textOf(args.query)) },
]

const toolByName = new Map(
  pageTools.flatMap((tool) => tool.schemas.map((schema) => [schema.function.name, tool] as const)),
)

/** The family that answers a name; nothing for a tool of the host. */
export const pageToolFor = (name: string): PageTool | undefined => toolByName.get(name)
