import { messageOf } from "../../common/failure.ts"
import type { ToolResult } from "../../common/records/tools.ts"
import { toolError } from "../../common/tools/result.ts"
import { text, toolSchema } from "../../common/tools/schema.ts"
import { completeOnce, type OneShotRequest } from "../models/oneShot.ts"

/** It searches the web for itself. */
const WEB_SEARCH_MODEL = "openai/gpt-4o-mini:online"

const webSearchSystemPrompt =
  "You are a web research assistant. Answer the query using current web sources, and cite the URLs you used inline. If the web turned up nothing useful, say so plainly rather than guessing."

export const webSearchSchema = toolSchema(
  "web_search",
  "Search the web for current information and get a sourced answer that cites the URLs it used. Use it for facts that you do not have from training or from a URL that you already know. Keep the query specific. When you need the text of a cited source word for word, follow up with fetch_url on that URL.",
  { "query*": text("The search query — be specific.") },
)

export async function runWebSearch(query: string, onCost?: OneShotRequest["onCost"]): Promise<ToolResult> {
  const user = query.trim()
  if (!user) return toolError("web_search requires a non-empty `query`.")
  try {
    const answer = await completeOnce({ model: WEB_SEARCH_MODEL, system: webSearchSystemPrompt, user, onCost })
    return { ok: true, result: answer.trim() || "(no results)" }
  } catch (error) {
    return toolError(`web search failed: ${messageOf(error)}`)
  }
}
