import { artifactNames } from "../../common/artifactNames.ts"
import type { ArtifactCaptureOptions } from "../../common/bridge/docHost.ts"
import { messageOf } from "../../common/failure.ts"
import type { JsonRecord } from "../../common/json.ts"
import type { ChatArtifact } from "../../common/records/chat.ts"
import type { BrowserShot, ToolResult } from "../../common/records/tools.ts"
import { toolError } from "../../common/tools/result.ts"
import { number, text, toolSchema } from "../../common/tools/schema.ts"

const DEFAULT_WIDTH = 900
const MIN_WIDTH = 320
const MAX_WIDTH = 1600

export const viewArtifactSchema = toolSchema(
  "view_artifact",
  "See a screenshot of an interactive artifact that you already created in this chat, or of an HTML document that you saved from it, rendered exactly as the user sees it, to verify the interface and catch layout, spacing, overflow and contrast problems that the automatic render check cannot. Use it when the user asks you to check or verify your work, or after building an interface. It defaults to the chat's most recent artifact. Fix a problem by emitting the full corrected module again.",
  {
    artifact_id: text(
      'Which artifact, by id or title; "Board v2" is the second one called "Board". Left out: the most recent one in the chat.',
    ),
    width: number(`Viewport width in px to render at (default ${DEFAULT_WIDTH}; clamped ${MIN_WIDTH}–${MAX_WIDTH}).`),
  },
)

type Capture = (options: ArtifactCaptureOptions) => Promise<BrowserShot>
type ReadDocument = (docId: string) => Promise<string | null>

/** Whether an artifact can be drawn, and so looked at. */
export const isInteractive = ({ kind, docKind, source }: ChatArtifact): boolean =>
  kind === "doc" ? docKind === "html" : Boolean(source)

export async function runViewArtifact(
  args: JsonRecord,
  artifacts: readonly ChatArtifact[],
  capture: Capture | undefined,
  readDocument?: ReadDocument,
): Promise<ToolResult> {
  if (!capture) return toolError("Artifact rendering is only available in the desktop app.")
  const shown = artifacts.filter(isInteractive)
  if (shown.length === 0)
    return toolError("No interactive artifact has been created in this chat yet — there is nothing to view.")
  const wanted = typeof args.artifact_id === "string" ? args.artifact_id.trim() : ""
  const names = artifactNames(artifacts)
  const artifact = wanted ? artifactNamed(shown, names, wanted) : shown.at(-1)
  if (!artifact) {
    const available = shown.map(({ id }) => `"${names.get(id)}" (${id})`).join(", ")
    return toolError(`No artifact matches "${wanted}". Available: ${available}.`)
  }

  const { title, data } = artifact
  const kind = artifact.kind === "react" ? "react" : "html"
  const source = artifact.docId ? await readDocument?.(artifact.docId) : artifact.source
  if (!source) return toolError(`"${title}" is not in the Library of this computer any more.`)
  const width = Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, Math.round(Number(args.width) || DEFAULT_WIDTH)))
  const captured = await capture({ kind, source, width, ...(data !== undefined && { data }) }).catch(failedCapture)
  if (!captured.ok) return toolError(`Could not render "${title}": ${captured.error || "unknown error"}`)
  const rendered = `${captured.width}×${captured.height}`
  const cut = captured.truncated ? " It is taller than the screenshot, which shows only its upper part." : ""
  const again = artifact.docId
    ? "change the file and save it again with its id"
    : "emit the whole corrected module again"
  const note = `This is how the user sees it, in a frame of ${captured.width} px that scrolls.${cut} If anything is off, ${again}.`
  const { errors = [] } = captured
  return {
    ok: true,
    result: JSON.stringify({
      ok: true,
      artifact: names.get(artifact.id),
      rendered,
      ...(errors.length > 0 && { errors }),
      note,
    }),
    images: [captured.dataUrl],
  }
}

const failedCapture = (error: unknown): BrowserShot => ({
  ok: false,
  error: messageOf(error),
})

/** By its id, by its title, which means the newest, or by the name that the user reads, such as "Board v2". */
function artifactNamed(
  artifacts: readonly ChatArtifact[],
  names: ReadonlyMap<string, string>,
  wanted: string,
): ChatArtifact | undefined {
  const name = wanted.toLowerCase()
  return (
    artifacts.find(({ id }) => id === wanted) ??
    artifacts.findLast(({ title }) => title.toLowerCase() === name) ??
    artifacts.find(({ id }) => names.get(id)?.toLowerCase() === name)
  )
}
