import type { Organization } from "../../../common/records/account.ts"
import type { ChatArtifact } from "../../../common/records/chat.ts"
import type { AppSpaceContext } from "../../tools/appSpace.ts"
import type { ToolFamily } from "../../tools/schemaTool.ts"
import type { EngineRun } from "../turn/engineRun.ts"

/** What a tool that is answered in the page knows of the turn that calls it. */
export interface PageToolContext extends AppSpaceContext {
  readonly chatId: string
  /** "" without a working folder. */
  readonly folder: string
  /** Whether the chat's model can be given sound. */
  readonly hearing: boolean
  /** The team whose Company Brain is used; null for the account's own. */
  readonly brainOrgId: string | null
  /** That the account is in, and that are not suspended. */
  readonly teams: readonly Organization[]
  artifacts(): readonly ChatArtifact[]
  /** For tools that show cards in the answer, wait for the user or run agents of their own. */
  readonly run: EngineRun
}

/** A family of tools that the page answers itself, so that no call of them reaches the host's tool router. */
export type PageTool = ToolFamily<PageToolContext>
