import { text, toolSchema } from "../../../common/tools/schema.ts"

export const WEB_SEARCH_MODEL = "openai/gpt-4o-mini:online"

export const webSearchSystemPrompt =
  "You are a web research assistant. Answer the query using current web sources, and cite the URLs you used inline. If the web turned up nothing useful, say so plainly rather than guessing."

export const webSearchSchema = toolSchema(
  "web_search",
  "Search the web for current information and get a sourced answer that cites the URLs it used. Use it for facts that you cannot take from your training or from a URL you already know. Keep the query specific. When you need a cited source's primary text word for word, follow up with fetch_url on that URL.",
  { "query*": text("The search query — be specific.") },
)
