import { isRecord } from "../../../common/json.ts"

/** What the inspector inside a document tells the page around it. Sizes are pixels of the document. */
export type InspectorMessage =
  | { readonly type: "dismiss" }
  | { readonly type: "scroll"; readonly y: number }
  | { readonly type: "hover"; readonly path: string | null; readonly label: string | null }
  | {
      readonly type: "pick"
      readonly rect: { readonly x: number; readonly y: number; readonly w: number; readonly h: number }
      readonly path: string
      readonly label: string
      readonly html: string
    }

const MAX_HTML_CHARS = 18_000

/** Documents may post anything: what is no message of the inspector answers null. */
export function parseInspectorMessage(data: unknown): InspectorMessage | null {
  if (!isRecord(data) || data.pmr !== "inspect") return null
  switch (data.type) {
    case "dismiss":
      return { type: "dismiss" }
    case "scroll":
      return { type: "scroll", y: numberOf(data.y) }
    case "hover": {
      const path = textOr(data.path, "")
      return path
        ? { type: "hover", path, label: textOr(data.label, "section") }
        : { type: "hover", path: null, label: null }
    }
    case "pick": {
      const { rect, html } = data
      if (!isRecord(rect) || typeof html !== "string") return null
      return {
        type: "pick",
        rect: { x: numberOf(rect.x), y: numberOf(rect.y), w: numberOf(rect.w), h: numberOf(rect.h) },
        path: textOr(data.path, ""),
        label: textOr(data.label, "section"),
        html: html.slice(0, MAX_HTML_CHARS),
      }
    }
    default:
      return null
  }
}

const numberOf = (value: unknown): number => (Number.isFinite(Number(value)) ? Number(value) : 0)
const textOr = (value: unknown, otherwise: string): string => (typeof value === "string" && value ? value : otherwise)
