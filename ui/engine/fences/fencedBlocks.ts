import { messageOf } from "../../../common/failure.ts"
import { isRecord, parseJson } from "../../../common/json.ts"
import type { MessageSegment } from "../../../common/records/chat.ts"
import { findFences, withoutFences } from "../text/findFences.ts"
import { collapseBlankLines } from "../text/proseOnly.ts"

/** Structured output inside a reply: fences of this name, with a JSON body. One that is never closed stays text. */
function closedFences(text: string, name: string) {
  return findFences(text).filter((fence) => fence.isClosed && fence.name === name)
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
    for (const fence of closedFences(segment.text, name)) {
      const card = read(parseJson(fence.body))
      if (!card) continue
      pieces.push(...textSegments(segment.text.slice(end, fence.start)), card)
      end = fence.end
    }
    if (end === 0) return [segment]
    found = true
    return [...pieces, ...textSegments(segment.text.slice(end))]
  })
  return { segments: replaced, found }
}

/** Takes every fence of this name out of a reply, also one that is cut off. */
export function stripFences(segments: readonly MessageSegment[], name: string): MessageSegment[] {
  return segments.flatMap((segment) => {
    if (segment.kind !== "text" || !segment.text.includes(`\`\`\`${name}`)) return [segment]
    const fences = findFences(segment.text).filter((fence) => fence.name === name)
    const text = collapseBlankLines(withoutFences(segment.text, fences)).trim()
    return text ? [{ ...segment, text }] : []
  })
}

/** The body of the first complete fence of this name, and what is wrong with its JSON. */
export function firstFence(
  segments: readonly MessageSegment[],
  name: string,
): { readonly body: string; readonly error: string | null } | null {
  for (const segment of segments) {
    const fence = segment.kind === "text" && closedFences(segment.text, name)[0]
    if (!fence) continue
    const { body } = fence
    try {
      JSON.parse(body)
      return { body, error: null }
    } catch (error) {
      return { body, error: `invalid JSON — ${messageOf(error).slice(0, 160)}` }
    }
  }
  return null
}

/** Takes the first fence of this name whose body `read` understands out of the reply. */
export function takeFirstFence<Request>(
  segments: readonly MessageSegment[],
  name: string,
  read: (body: unknown, written: string) => Request | null,
): { segments: MessageSegment[]; request: Request | null } {
  let request: Request | null = null
  const rest = segments.flatMap((segment): MessageSegment[] => {
    if (request || segment.kind !== "text" || !segment.text.includes(`\`\`\`${name}`)) return [segment]
    for (const fence of closedFences(segment.text, name)) {
      request = read(parseJson(fence.body), fence.body)
      if (request) {
        return [...textSegments(segment.text.slice(0, fence.start)), ...textSegments(segment.text.slice(fence.end))]
      }
    }
    return [segment]
  })
  return { segments: rest, request }
}
