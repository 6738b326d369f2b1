import { isRecord, parseJson } from "../../../common/json.ts"
import type { MessageSegment } from "../../../common/records/chat.ts"

/**
 * Structured output inside a reply: three backticks, a name, a line break, a JSON body, three backticks.
 * A fence that is never closed is no fence and stays text.
 */
export function fencePattern(...names: readonly string[]): RegExp {
  return new RegExp(`\`\`\`(${names.join("|")})[ \\t]*\\r?\\n([\\s\\S]*?)\`\`\``, "g")
}

export function textSegments(text: string): MessageSegment[] {
  const trimmed = text.trim()
  return trimmed ? [{ kind: "text", text: trimmed }] : []
}

/** Models write a list alone or inside a record: `[…]` or `{"tasks": […]}`. */
export function listIn(value: unknown, field: string): readonly unknown[] | undefined {
  if (Array.isArray(value)) return value
  const inside = isRecord(value) ? value[field] : undefined
  return Array.isArray(inside) ? inside : undefined
}

/** Turns every fence of this name whose body `read` understands into a card; all others stay in the text. */
export function replaceFences(
  segments: readonly MessageSegment[],
  name: string,
  read: (body: unknown) => MessageSegment | null,
): { segments: MessageSegment[]; found: boolean } {
  let found = false
  const replaced = segments.flatMap((segment): MessageSegment[] => {
    if (segment.kind !== "text" || !segment.text.includes(`\`\`\`${name}`)) return [segment]
    const pieces: MessageSegment[] = []
    let end = 0
    for (const fence of segment.text.matchAll(fencePattern(name))) {
      const card = read(parseJson(fence[2]!))
      if (!card) continue
      pieces.push(...textSegments(segment.text.slice(end, fence.index)), card)
      end = fence.index + fence[0].length
    }
    if (end === 0) return [segment]
    found = true
    return [...pieces, ...textSegments(segment.text.slice(end))]
  })
  return { segments: replaced, found }
}

/** Takes the first fence of this name whose body `read` understands out of the reply. */
export function takeFirstFence<Request>(
  segments: readonly MessageSegment[],
  name: string,
  read: (body: unknown) => Request | null,
): { segments: MessageSegment[]; request: Request | null } {
  let request: Request | null = null
  const rest = segments.flatMap((segment): MessageSegment[] => {
    if (request || segment.kind !== "text" || !segment.text.includes(`\`\`\`${name}`)) return [segment]
    for (const fence of segment.text.matchAll(fencePattern(name))) {
      request = read(parseJson(fence[2]!))
      if (request) {
        const after = fence.index + fence[0].length
        return [...textSegments(segment.text.slice(0, fence.index)), ...textSegments(segment.text.slice(after))]
      }
    }
    return [segment]
  })
  return { segments: rest, request }
}
