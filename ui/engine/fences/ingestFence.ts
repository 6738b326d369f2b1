import { asText, isRecord, type JsonRecord, listOf, textOf } from "../../../common/json.ts"
import type { MessageSegment } from "../../../common/records/chat.ts"
import { firstFence, stripFences, takeFirstFence } from "./fencedBlocks.ts"

/** By it a command-line agent has documents made readable, because it cannot call the application's tools. */
export const INGEST_FENCE = "pmr-deep-dive-ingest"

interface IngestRequest {
  /** "." for the whole working folder. */
  readonly path: string
  /** Whether the pages of PDFs become pictures. */
  readonly images: boolean
  readonly ocrMaxPages?: number
}

/** Takes the request out of a reply. Any JSON is one: what it leaves out has its usual value. */
export function extractIngestFence(segments: readonly MessageSegment[]) {
  return takeFirstFence(segments, INGEST_FENCE, parseIngestRequest)
}

function parseIngestRequest(body: unknown, written: string): IngestRequest | null {
  if (body === null && written.trim() !== "null") return null
  const { path, images, ocr_max_pages: pages } = isRecord(body) ? body : ({} as JsonRecord)
  return {
    path: textOf(path).trim() || ".",
    images: images !== false,
    ...(typeof pages === "number" && { ocrMaxPages: pages }),
  }
}

export function findIngestFenceError(segments: readonly MessageSegment[]): { readonly error: string } | null {
  const error = firstFence(segments, INGEST_FENCE)?.error
  return error ? { error } : null
}

export const stripIngestFences = (segments: readonly MessageSegment[]) => stripFences(segments, INGEST_FENCE)

export function ingestProtocolError(error: string): string {
  return `<deep_dive_protocol_error fence="${INGEST_FENCE}">
Your ${INGEST_FENCE} request could not be used: ${error}.
</deep_dive_protocol_error>

Nothing was dispatched and nothing was charged. Re-emit the fence with valid JSON (one fence per message, as the LAST thing in your message). Do not repeat any other part of your previous message.`
}

/** Tells the agent what has become readable. `manifest` is what `convert_document` answers. */
export function ingestResultBlock(ok: boolean, manifest: unknown, error?: string): string {
  if (!ok) {
    return `<deep_dive_ingest ok="false">
${error || "ingest failed"}
</deep_dive_ingest>

Ingest failed. Read the original files directly, or retry the \`${INGEST_FENCE}\` fence.`
  }
  const { converted, files, total, note } = isRecord(manifest) ? manifest : ({} as JsonRecord)
  const lines = listOf(files).filter(isRecord).map(fileLine)
  const isPartial = typeof total === "number" && total > lines.length
  const state = isPartial
    ? `The corpus is NOT fully readable yet. ${asText(note)}`
    : "The corpus is now fully readable."
  return `<deep_dive_ingest ok="true" converted="${typeof converted === "number" ? converted : lines.length}">
${lines.join("\n") || "(nothing needed conversion)"}
</deep_dive_ingest>

${state} Each ${isPartial ? "converted " : ""}document has a ".md" (its text, including OCR for scans) and, for PDFs, a ".pages/" folder of page images: quote and grep the ".md", and open the page images for figures. Now budget the corpus and analyse it: read it all when it fits, else fan out extraction with your own sub-agents. Keep the ledger, hunt the chains and tie out tables with code throughout, and re-ground every finding before you ship. Do not extract anything by hand.`
}

function fileLine({ source, output, pages, pages_dir: folder, error }: JsonRecord): string {
  return [
    `- ${asText(source)}`,
    output ? ` → ${asText(output)}` : "",
    pages ? ` (+ ${asText(pages)} page images in ${asText(folder)}/ — OPEN these to see figures/diagrams)` : "",
    error ? ` [ERROR: ${asText(error)}]` : "",
  ].join("")
}
