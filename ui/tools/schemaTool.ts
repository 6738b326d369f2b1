import { messageOf } from "../../common/failure.ts"
import type { JsonRecord } from "../../common/json.ts"
import type { ToolSchema } from "../../common/records/models.ts"
import type { ToolResult } from "../../common/records/tools.ts"
import { readArguments } from "../../common/tools/arguments.ts"
import { toolError, toolOk } from "../../common/tools/result.ts"
import { type ArgumentsOf, type Parameters, toolSchema } from "../../common/tools/schema.ts"

/** A tool that works with what its schema says. A throw is the failure that the model reads. */
export interface SchemaTool<Context> {
  readonly schema: ToolSchema
  run(args: JsonRecord, context: Context): Promise<JsonRecord>
}

interface Definition<P extends Parameters, Context> {
  readonly name: string
  readonly description: string
  readonly parameters: P
  run(args: ArgumentsOf<P>, context: Context): Promise<JsonRecord>
}

export function schemaTool<const P extends Parameters, Context>({
  name,
  description,
  parameters,
  run,
}: Definition<P, Context>): SchemaTool<Context> {
  // The family has read the arguments by this very schema.
  return { schema: toolSchema(name, description, parameters), run: run as SchemaTool<Context>["run"] }
}

export interface ToolFamily<Context> {
  /** By their names the family is found. Which of them a turn offers is for the turn to say. */
  readonly schemas: readonly ToolSchema[]
  /** Nothing: the call is for somebody else after all. */
  run(name: string, args: JsonRecord, context: Context): Promise<ToolResult | undefined>
}

export function toolFamily<Context>(tools: readonly SchemaTool<Context>[]): ToolFamily<Context> {
  return {
    schemas: tools.map(({ schema }) => schema),
    async run(name, args, context) {
      const tool = tools.find(({ schema }) => schema.function.name === name)
      if (!tool) return undefined
      try {
        return toolOk(await tool.run(readArguments(tool.schema, args), context))
      } catch (error) {
        return toolError(messageOf(error))
      }
    },
  }
}
