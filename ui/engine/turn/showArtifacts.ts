import type { ChatArtifact, MessageSegment } from "../../../common/records/chat.ts"
import { useAppStore } from "../../state/store.ts"
import { checkReactArtifact } from "../fences/artifactCheck.ts"
import { extractArtifacts } from "../fences/artifactFences.ts"
import { hasArtifactFence } from "../text/replyText.ts"
import { openReply, type Reply } from "./reply.ts"
import { withArtifacts } from "./withArtifacts.ts"

/** An artifact that would not draw, and is kept from the user while the model mends it. */
export interface WithheldArtifact {
  readonly artifact: ChatArtifact
  readonly errors: readonly string[]
  readonly messageId: string
  /** Its place among the segments that are shown. */
  readonly index: number
}

/** What has become of the artifact fences of one answer. */
export interface WrittenArtifacts {
  readonly shown: readonly ChatArtifact[]
  readonly withheld: readonly WithheldArtifact[]
}

/** Cuts the artifacts out of the texts that hold them, and shows them. All other text stays as it is. */
export async function showArtifacts(chatId: string, reply: Reply, isChecked: boolean): Promise<WrittenArtifacts> {
  const parsed = new Map<string, ReturnType<typeof extractArtifacts>>()
  for (const segment of reply.segments()) {
    if (segment.kind !== "text" || !hasArtifactFence(segment.text)) continue
    const found = extractArtifacts(segment.text)
    if (found.artifacts.length) parsed.set(segment.text, found)
  }
  const artifacts = [...parsed.values()].flatMap((found) => found.artifacts)
  if (!artifacts.length) return { shown: [], withheld: [] }

  const failed = new Map<string, Pick<WithheldArtifact, "artifact" | "errors">>()
  for (const artifact of artifacts.filter(({ kind }) => isChecked && kind === "react")) {
    const { ok, errors } = await checkReactArtifact(artifact.source)
    if (!ok) failed.set(artifact.id, { artifact, errors })
  }
  const kept: MessageSegment[] = []
  const withheld: WithheldArtifact[] = []
  const pieces = reply.segments().flatMap((one) => (one.kind === "text" && parsed.get(one.text)?.segments) || [one])
  for (const piece of pieces) {
    const failure = piece.kind === "artifact" && failed.get(piece.artifactId)
    if (failure) withheld.push({ ...failure, messageId: reply.messageId, index: kept.length })
    else kept.push(piece)
  }
  reply.changeSegments(() => kept)

  const shown = artifacts.filter(({ id }) => !failed.has(id))
  if (shown.length) useAppStore.setState((state) => withArtifacts(state, chatId, shown))
  return { shown, withheld }
}

/** What is withheld after one more answer. A new artifact stands for the one of its title, or all of them for all. */
export function stillWithheld(
  before: readonly WithheldArtifact[],
  { shown, withheld }: WrittenArtifacts,
): readonly WithheldArtifact[] {
  const titles = [...shown, ...withheld.map(({ artifact }) => artifact)].map(({ title }) => title)
  const left = titles.length < before.length ? before.filter(({ artifact }) => !titles.includes(artifact.title)) : []
  return [...left, ...withheld]
}

/** What was never mended comes back as code, where it was written. */
export function showAsCode(chatId: string, withheld: readonly WithheldArtifact[]): void {
  for (const { artifact, messageId, index } of withheld.toReversed()) {
    const marks = artifact.source.includes("```") ? "````" : "```"
    const code: MessageSegment = { kind: "text", text: `${marks}jsx\n${artifact.source}\n${marks}` }
    openReply(chatId, messageId).changeSegments((segments) => segments.toSpliced(index, 0, code))
  }
}
