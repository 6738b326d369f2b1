import { changeProse, collapseBlankLines } from "./proseOnly.ts"

// Models now and then write into their answer what was never meant as prose. These functions run on every drawing of
// a streaming reply, so each begins with a plain search and hands an ordinary text back untouched.

const CALL_TAG = "(?:antml:)?(?:function_calls|invoke)"
const CALL_OPENING = new RegExp(`<${CALL_TAG}`)
const CALL_BLOCK = new RegExp(`<${CALL_TAG}\\b[\\s\\S]*?</${CALL_TAG}>`, "g")
const UNCLOSED_CALL = new RegExp(`<${CALL_TAG}\\b[\\s\\S]*$`)
const STRAY_CALL_TAG = /<\/?(?:antml:)?(?:function_calls|invoke|parameter)\b[^>]*>/g

/** Removes tool calls that a model wrote as text, except where it quotes them in a code fence. */
export function stripLeakedToolMarkup(text: string): string {
  if (!CALL_OPENING.test(text)) return text
  return collapseBlankLines(
    changeProse(text, (prose) => prose.replace(CALL_BLOCK, "").replace(UNCLOSED_CALL, "").replace(STRAY_CALL_TAG, "")),
  )
}

const ACTION_FENCES = "pmr-(?:ask-chat|run-workflow|question|task|plan|deep-dive-ingest)"
const ARTIFACT_FENCES = "(?:pmr-react|html|jsx|tsx)"
const ARTIFACT_OPENING = new RegExp(`\`\`\`${ARTIFACT_FENCES}\\b`)

/** Removes the fences by which a reply asks the application to do something. */
export function stripActionFences(text: string): string {
  return text.includes("```pmr-") ? stripFences(text, ACTION_FENCES) : text
}

export function hasArtifactFence(text: string): boolean {
  return text.includes("```") && ARTIFACT_OPENING.test(text)
}

export function stripArtifactFences(text: string): string {
  return text.includes("```") ? stripFences(text, ARTIFACT_FENCES) : text
}

/** Also removes a fence that is still being written. */
function stripFences(text: string, names: string): string {
  const fence = new RegExp(`\`\`\`${names}\\b[\\s\\S]*?(?:\`\`\`|$)`, "g")
  return collapseBlankLines(text.replace(fence, "")).trimEnd()
}
