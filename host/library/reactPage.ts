import { readFile } from "node:fs/promises"
import { shippedFile } from "../shippedFile.ts"

export const MAX_CODE_CHARS = 2_000_000
const MAX_PAYLOAD_CHARS = 7_500_000
const PLACE = "<!--PMR_PAYLOAD-->"

let shell: Promise<string> | undefined

/**
 * The page that runs a React component which a model wrote. Code and data lie in it as text; the runtime of the page
 * reads them. Throws a sentence when the page cannot be made.
 */
export async function reactPage(code: string, data: unknown = null): Promise<string> {
  shell ??= readFile(shippedFile("react-runtime/index.html"), "utf8").catch(() => "")
  const page = await shell
  if (!page) throw new Error("React runtime unavailable.")
  const payload = payloadOf(code, data)
  if (payload.length > MAX_PAYLOAD_CHARS) throw new Error("Artifact is too large to render.")
  const element = `<script type="application/json" id="pmr-payload">${payload.replaceAll("<", "\\u003c")}</script>`
  return page.replace(PLACE, () => element)
}

function payloadOf(code: string, data: unknown): string {
  try {
    return JSON.stringify({ code, data })
  } catch {
    throw new Error("Artifact data is not serializable.")
  }
}
