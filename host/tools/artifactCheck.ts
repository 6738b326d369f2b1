import type { ArtifactCheck } from "../../common/bridge/tools.ts"
import { artifactBabel } from "../library/check/babel.ts"

const MAX_MESSAGE_LENGTH = 700
const asRuntime = { sourceType: "module", presets: [["react", { runtime: "classic" }]] } as const

/** Whether the source is a React module, as the artifact runtime would read it. */
export function checkArtifact(source: string): ArtifactCheck {
  const babel = artifactBabel()
  if (!babel) return { ok: true, skipped: true }
  try {
    babel.parse(source, asRuntime)
    return { ok: true }
  } catch (error) {
    // It comes from another context, so it is no Error of ours.
    const { message } = error as { message?: unknown }
    return { ok: false, error: String(message ?? error).slice(0, MAX_MESSAGE_LENGTH) }
  }
}
