import { textOf } from "../../common/json.ts"
import type { ChatArtifact } from "../../common/records/chat.ts"
import { assistantTools } from "../automation/assistant/assistantTools.ts"
import { runWorkflow } from "../automation/workflows/runWorkflowTool.ts"
import { getBridge } from "../bridge.ts"
import { autopilotTools } from "../computer/autopilotTools.ts"
import { browserTools } from "../computer/browserTools.ts"
import { desktopTools } from "../computer/desktopTools.ts"
import { subAgents } from "../engine/agents/subAgentsTool.ts"
import { corpusExtract } from "../engine/corpus/corpusExtract.ts"
import { askLinkedChat } from "../engine/tools/askLinkedChat.ts"
import { askUser } from "../engine/tools/askUser.ts"
import { desktopSetup } from "../engine/tools/desktopSetup.ts"
import { plan } from "../engine/tools/plan.ts"
import { requestSignIn } from "../engine/tools/requestSignIn.ts"
import { suggestTask } from "../engine/tools/suggestTask.ts"
import { todoWrite } from "../engine/tools/todoWrite.ts"
import { uploads } from "../engine/tools/uploads.ts"
import type { EngineRun } from "../engine/turn/engineRun.ts"
import { type AppSpaceContext, appSpaceTools } from "./appSpace.ts"
import { brainTools } from "./brain.ts"
import type { ToolFamily } from "./schemaTool.ts"
import { runViewArtifact, viewArtifactSchema } from "./viewArtifact.ts"
import { runWebSearch, webSearchSchema } from "./webSearch.ts"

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
