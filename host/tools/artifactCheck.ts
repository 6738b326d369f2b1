import type { ArtifactCheck } from "../../common/bridge/tools.ts"
import { messageOf } from "../../common/failure.ts"
import { artifactBabel } from "../library/check/babel.ts"
import { missingFrom } from "../library/check/componentLibraries.ts"

const MAX_MESSAGE_LENGTH = 700
const asRuntime = { sourceType: "module", plugins: ["jsx", "typescript"] } as const

/** Whether the source is a React module, as the artifact runtime would read it. */
export function checkArtifact(source: string): ArtifactCheck {
  const babel = artifactBabel()
  if (!babel) return { ok: true, skipped: true }
  try {
    babel.parse(source, asRuntime)
  } catch (error) {
    return { ok: false, error: messageOf(error).slice(0, MAX_MESSAGE_LENGTH) }
  }
  const missing = missingFrom(source, babel)
  return { ok: true, ...(missing.length > 0 && { missing }) }
}
