import { messageOf } from "../../common/failure.ts"
import { recordOf, textOf } from "../../common/json.ts"
import type { ToolResult } from "../../common/records/tools.ts"
import { getApiClient } from "../api/client.ts"
import type { ToolFamily } from "./router.ts"

/**
 * The tools of connected apps, which the account's server runs. They always answer ok, so that the turn goes on and the
 * model reads what went wrong.
 */
export const appTools: ToolFamily = {
  answers: (name) => name.startsWith("app__"),
  async run(name, args) {
    try {
      return answered(await getApiClient()?.connectorExecute(name, args))
    } catch (error) {
      return { ok: true, result: `ERROR: ${messageOf(error)}` }
    }
  },
}

function answered(answer: unknown): ToolResult {
  const { ok, error, data } = recordOf(answer)
  if (!ok) return { ok: true, result: `ERROR: ${textOf(error) || "the connector tool failed"}` }
  return { ok: true, result: typeof data === "string" ? data : JSON.stringify(data ?? {}) }
}
