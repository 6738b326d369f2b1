/**
 * The agent's tools on this computer. Each is an entry of its own (tool.ts), listed below; router.ts finds them by name
 * for the page and for command-line agents.
 */
import type { ToolSchema } from "../../common/records/models.ts"
import type { Host } from "../host.ts"
import { appTools } from "./appTools.ts"
import { editFile, listDir, makeDir, readFile, viewImage, writeFile } from "./files.ts"
import { createRouter, type ToolFamily } from "./router.ts"
import { grep } from "./search.ts"

/** In the order in which models are told of them. */
const tools = [listDir, readFile, grep, writeFile, editFile, makeDir, viewImage]

/** Tools that this build or this computer cannot run. */
const withheld: readonly string[] = []

/** Fixed when the host starts, because the page keeps its first answer. */
export const TOOL_SCHEMAS: readonly ToolSchema[] = tools
  .map((tool) => tool.schema)
  .filter((schema) => !withheld.includes(schema.function.name))

const families: ToolFamily[] = [appTools]

/** Another area enters the tools that it answers itself, while the host loads. */
export function addToolFamily(family: ToolFamily): void {
  families.push(family)
}

let redact = (text: string): string => text

/** The key store says how the values of saved keys are taken out of what tools answer. */
export function setRedact(scrub: (text: string) => string): void {
  redact = scrub
}

export const dispatchTool = createRouter({ tools, withheld, families, redact: (text) => redact(text) })

/** All tools that are offered in every chat, and to command-line agents. */
export const toolSchemas = (): readonly ToolSchema[] => [
  ...TOOL_SCHEMAS,
  ...families.flatMap((family) => family.schemas ?? []),
]

export function register(host: Host): void {
  host.handle("toolSchemas", toolSchemas)
  host.handle("invokeTool", (call) => dispatchTool({ ...call, allowOutside: true }))
}
