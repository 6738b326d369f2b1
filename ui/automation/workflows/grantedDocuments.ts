import { asText, type JsonRecord, listOf, parseJson, recordOf } from "../../../common/json.ts"
import type { ToolMeta, ToolResult } from "../../../common/records/tools.ts"
import { type DocumentGrants, NOT_GRANTED } from "../../../common/tools/documentGrants.ts"
import { toolError, toolOk } from "../../../common/tools/result.ts"
import { getBridge } from "../../bridge.ts"

/**
 * Answers the tools for cloud documents as far as a step may use those; nothing for every other tool. `meta` is of the chat
 * that has started the workflow: what is closed to it stays closed.
 */
export async function answerForDocuments(
  name: string,
  args: JsonRecord,
  grants: DocumentGrants,
  folder: string,
  meta: ToolMeta | undefined,
): Promise<ToolResult | undefined> {
  if (!grants.isLimited || !["cloud_list", "cloud_read", "cloud_write"].includes(name)) return undefined
  const id = asText(args.id)
  if (name === "cloud_read" && !grants.mayRead(id)) return toolError(NOT_GRANTED)
  if (name === "cloud_write" && id && !grants.mayEdit(id)) return toolError(NOT_GRANTED)
  const answer = await getBridge()?.invokeTool?.(name, args, folder || null, meta)
  if (!answer?.ok) return answer
  const told = recordOf(parseJson(answer.result ?? ""))
  if (name === "cloud_write") grants.noteMade(asText(told.id))
  if (name !== "cloud_list") return answer
  return toolOk({
    documents: listOf(told.documents).filter((document) => grants.mayRead(asText(recordOf(document).id))),
  })
}
