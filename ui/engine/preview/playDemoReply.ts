import { nanoid } from "nanoid"
import type { ChatArtifact, MessageSegment } from "../../../common/records/chat.ts"
import type { ToolStep } from "../../../common/records/tools.ts"
import { wait } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import type { Turn } from "../../state/turnDrivers.ts"
import { autoTitleChat } from "../chatTitles.ts"
import { openReply, type Reply } from "../turn/reply.ts"
import { settledTools, withStep } from "../turn/toolRows.ts"
import { withArtifacts } from "../turn/withArtifacts.ts"
import { type PreviewStep, type PreviewTool, previewScript } from "./previewScript.ts"

/** Types a scripted reply as if a model were answering. */
export async function playDemoReply(turn: Turn): Promise<void> {
  const reply = openReply(turn.chatId, turn.messageId)
  await wait(260)
  for (const step of previewScript(turn.text)) {
    if (turn.isStopped()) break
    await playStep(turn, reply, step)
  }
  reply.changeSegments(settledTools)
  turn.end()
  void autoTitleChat(turn.chatId)
}

async function playStep(turn: Turn, reply: Reply, step: PreviewStep): Promise<void> {
  switch (step.step) {
    case "thinking":
      if (!useAppStore.getState().settings.showThinking) return
      await typeOut(turn, reply, { kind: "thinking", text: "", collapsed: false }, step.text, 9)
      await wait(120)
      return reply.changeSegments(collapseLast)
    case "say":
      return typeOut(turn, reply, { kind: "text", text: "" }, step.text, 7)
    case "tools":
      return playTools(turn, reply, step.title, step.tools)
    case "artifact":
      showArtifact(turn.chatId, reply, step.artifact)
      return wait(200)
  }
}

async function typeOut(
  turn: Turn,
  reply: Reply,
  segment: Extract<MessageSegment, { kind: "text" | "thinking" }>,
  text: string,
  size: number,
): Promise<void> {
  reply.addSegment(segment)
  for (let at = 0; at < text.length && !turn.isStopped(); ) {
    const length = Math.max(1, Math.round(size * (0.6 + Math.random())))
    reply.append(segment.kind, text.slice(at, at + length))
    at += length
    await wait(12 + Math.random() * 16)
  }
}

async function playTools(turn: Turn, reply: Reply, title: string, tools: readonly PreviewTool[]): Promise<void> {
  const rows = tools.map(({ ms: _ms, ...tool }): ToolStep => ({ id: nanoid(6), ...tool, status: "pending" }))
  reply.addSegment({ kind: "tools", title, steps: rows, collapsed: false })
  for (const [index, row] of rows.entries()) {
    if (turn.isStopped()) return
    const { ms } = tools[index]!
    reply.changeSegments((segments) => withStep(segments, [row.id], { ...row, status: "running" }))
    await wait(0.55 * ms)
    reply.changeSegments((segments) => withStep(segments, [row.id], { ...row, status: "done", durationMs: ms }))
    await wait(120)
  }
  await wait(150)
  reply.changeSegments(collapseLast)
}

function showArtifact(chatId: string, reply: Reply, made: Pick<ChatArtifact, "title" | "kind" | "source">): void {
  const artifact: ChatArtifact = { ...made, id: nanoid(8), createdAt: Date.now(), version: 1 }
  useAppStore.setState((state) => withArtifacts(state, chatId, [artifact]))
  reply.addSegment({ kind: "artifact", artifactId: artifact.id })
}

function collapseLast(segments: readonly MessageSegment[]): readonly MessageSegment[] {
  const last = segments.at(-1)
  if (last?.kind !== "thinking" && last?.kind !== "tools") return segments
  return [...segments.slice(0, -1), { ...last, collapsed: true }]
}
