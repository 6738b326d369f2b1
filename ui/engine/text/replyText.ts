import { isArtifactFence } from "../fences/artifactFences.ts"
import { type Fence, findFences, withoutFences } from "./findFences.ts"
import { changeProse, collapseBlankLines, removerOf } from "./proseOnly.ts"

// Models now and then write into their answer what was never meant as prose. These functions run on every drawing of
// a streaming reply, so each begins with a plain search and hands an ordinary text back untouched.

const CALL_TAG = "(?:antml:)?(?:function_calls|invoke)"
const CALL_OPENING = new RegExp(`<${CALL_TAG}`)
/**
 * A bare tag in the middle of a sentence is spoken of, and one that closes itself calls nothing: other languages have an
 * element of that name.
 */
const NOT_SPOKEN_OF = "(?!>(?: [a-z]|[.,;:?!)])|\\s[^<>]*/>)"
const withoutCalls = removerOf(`<${CALL_TAG}\\b${NOT_SPOKEN_OF}[\\s\\S]*?(?:</${CALL_TAG}>|$)`)
const withoutStrayTags = removerOf(`</?(?:antml:)?(?:function_calls|invoke|parameter)\\b${NOT_SPOKEN_OF}[^>]*>`)

/** Removes tool calls that a model wrote as text, except where it quotes them as code. */
export function stripLeakedToolMarkup(text: string): string {
  if (!CALL_OPENING.test(text)) return text
  const cleaned = changeProse(text, (prose) => withoutStrayTags(withoutCalls(prose)))
  return cleaned === text ? text : collapseBlankLines(cleaned)
}

const ACTION_FENCE = /^pmr-(?:ask-chat|run-workflow|question|task|plan|deep-dive-ingest)$/

/** Removes the fences by which a reply asks the application to do something. */
export function stripActionFences(text: string): string {
  return text.includes("```pmr-") ? stripFences(text, ({ name }) => ACTION_FENCE.test(name)) : text
}

const ARTIFACT_OPENING = /```(?:pmr-react|html|jsx|tsx)\b/

export function hasArtifactFence(text: string): boolean {
  return ARTIFACT_OPENING.test(text) && findFences(text).some(isArtifactFence)
}

export function stripArtifactFences(text: string): string {
  return text.includes("```") ? stripFences(text, isArtifactFence) : text
}

/** Also removes a fence that is still being written. */
function stripFences(text: string, isUnwanted: (fence: Fence) => boolean): string {
  const unwanted = findFences(text).filter(isUnwanted)
  return unwanted.length ? changeProse(withoutFences(text, unwanted), collapseBlankLines).trimEnd() : text
}
