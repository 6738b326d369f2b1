import type { ChatMessage, MessageSegment } from "../../common/records/chat.ts"
import { openFence } from "./text/findFences.ts"

type MessageChange = (message: ChatMessage) => ChatMessage

interface TextPiece {
  readonly kind: "text" | "thinking"
  text: string
}

export interface TextBatcher {
  append(kind: "text" | "thinking", text: string): void
  /** Carries out a change behind everything that was appended before it. */
  update(change: MessageChange): void
  /** The same, together with what else comes in these milliseconds. */
  updateSoon(change: MessageChange): void
  flush(): void
}

/** Writes streamed text into a message a few times a second, instead of once for each piece that arrives. */
export function createTextBatcher(apply: (change: MessageChange) => void, delayMs = 40): TextBatcher {
  let queue: (TextPiece | MessageChange)[] = []
  let timer: ReturnType<typeof setTimeout> | undefined

  function flush(): void {
    clearTimeout(timer)
    timer = undefined
    if (!queue.length) return
    const pieces = queue
    queue = []
    apply((message) => {
      let changed = message
      for (const piece of pieces) changed = typeof piece === "function" ? piece(changed) : withText(changed, piece)
      return changed
    })
  }

  return {
    append(kind, text) {
      const last = queue.at(-1)
      if (typeof last === "object" && last.kind === kind) last.text += text
      else queue.push({ kind, text })
      timer ??= setTimeout(flush, delayMs)
    },
    updateSoon(change) {
      queue.push(change)
      timer ??= setTimeout(flush, delayMs)
    },
    update(change) {
      flush()
      apply(change)
    },
    flush,
  }
}

const withText = (message: ChatMessage, piece: TextPiece): ChatMessage => ({
  ...message,
  segments: withPiece(message.segments, piece),
})

function withPiece(segments: readonly MessageSegment[], { kind, text }: TextPiece): readonly MessageSegment[] {
  const last = segments.at(-1)
  if (last?.kind === kind) return [...segments.slice(0, -1), { ...last, text: last.text + text }]
  return kind === "text" ? withNewText(segments, text) : [...segments, { kind, text, collapsed: false }]
}

/** A fence that the output limit has cut goes on behind the thoughts with which the next request begins. */
function withNewText(segments: readonly MessageSegment[], text: string): readonly MessageSegment[] {
  const [cut, thought] = segments.slice(-2)
  const fence = cut?.kind === "text" && thought?.kind === "thinking" && openFence(cut.text)
  if (!fence) return [...segments, { kind: "text", text }]
  const before = cut.text.slice(0, fence.start)
  return [
    ...segments.slice(0, -2),
    ...(before.trim() ? [{ ...cut, text: before }] : []),
    thought,
    { kind: "text", text: cut.text.slice(fence.start) + text },
  ]
}
