import {
  hasArtifactFence,
  stripActionFences,
  stripArtifactFences,
  stripLeakedToolMarkup,
} from "../../engine/text/replyText.ts"
import { stripTraceAnnotations } from "../../engine/text/traceNotes.ts"

/** What the reader sees of a text segment. `buildsArtifact`: the code of an artifact is just being written. */
export function shownText(
  { text }: { readonly text: string },
  isLast: boolean,
  streaming: boolean,
): { readonly text: string; readonly buildsArtifact: boolean } {
  const buildsArtifact = streaming && isLast && hasArtifactFence(text)
  const prose = buildsArtifact ? stripArtifactFences(text) : text
  return { text: stripTraceAnnotations(stripActionFences(stripLeakedToolMarkup(prose))), buildsArtifact }
}
