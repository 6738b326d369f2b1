import type { JsonRecord } from "../../common/json.ts"
import type { ChatArtifact } from "../../common/records/chat.ts"
import type { ToolSchema } from "../../common/records/models.ts"
import type { ToolResult } from "../../common/records/tools.ts"

/** What a tool that is answered in the page knows of the turn that calls it. */
export interface PageToolContext {
  readonly chatId: string
  /** "" without a working folder. */
  readonly folder: string
  /** Whether the chat's model can be given sound. */
  readonly hearing: boolean
  artifacts(): readonly ChatArtifact[]
}

/** A family of tools that the page answers itself, so that no call of them reaches the host's tool router. */
export interface PageTool {
  /** By their names the family is found. Which of them a turn offers is for the turn to say. */
  readonly schemas: readonly ToolSchema[]
  run(name: string, args: JsonRecord, context: PageToolContext): Promise<ToolResult>
}

const pageTools: readonly PageTool[] = []

const toolByName = new Map(
  pageTools.flatMap((tool) => tool.schemas.map((schema) => [schema.function.name, tool] as const)),
)

/** The family that answers a name; nothing for a tool of the host. */
export const pageToolFor = (name: string): PageTool | undefined => toolByName.get(name)
