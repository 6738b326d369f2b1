import { nanoid } from "nanoid"
import type { ChatArtifact, MessageSegment } from "../../../common/records/chat.ts"
import { decodeEntities } from "../../chat/markdown/decodeEntities.ts"
import { fencePattern, textSegments } from "./fencedBlocks.ts"

const ARTIFACT_FENCES = ["pmr-react", "html", "jsx", "tsx"] as const
const ARTIFACT_FENCE_RE = fencePattern(...ARTIFACT_FENCES)

const TITLE_LINE = /^\s*\/\/\s*title:(.*)$/m
const PAGE_TITLE = /<title>([^<]*)<\/title>/i

/** Splits a reply into text and the artifacts that it carries. */
export function extractArtifacts(text: string): { segments: MessageSegment[]; artifacts: ChatArtifact[] } {
  const segments: MessageSegment[] = []
  const artifacts: ChatArtifact[] = []
  let end = 0
  for (const fence of text.matchAll(ARTIFACT_FENCE_RE)) {
    const artifact = artifactOf(fence[1]!, fence[2]!.trim())
    artifacts.push(artifact)
    segments.push(...textSegments(text.slice(end, fence.index)), { kind: "artifact", artifactId: artifact.id })
    end = fence.index + fence[0].length
  }
  segments.push(...textSegments(text.slice(end)))
  return { segments: segments.length ? segments : [{ kind: "text", text }], artifacts }
}

function titleOf(source: string): string | undefined {
  const inPage = source.match(PAGE_TITLE)?.[1]
  return (inPage ? decodeEntities(inPage) : source.match(TITLE_LINE)?.[1])?.trim()
}

function artifactOf(fence: string, source: string): ChatArtifact {
  return {
    id: nanoid(8),
    title: titleOf(source) || "Artifact",
    kind: fence === "html" ? "html" : "react",
    source,
    createdAt: Date.now(),
    version: 1,
  }
}
