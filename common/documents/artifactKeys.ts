import { djb2 } from "../hash.ts"

// The host keeps shown artifacts by these keys. Equal content has one key, so showing it again replaces it by itself.

export function htmlArtifactKey(source: string): string {
  return keyOf("a", source)
}

/** Data that is null is not the same as none. */
export function reactArtifactKey(code: string, data?: unknown): string {
  return keyOf("r", `${code} ${jsonOf(data)}`)
}

const keyOf = (kind: "a" | "r", text: string) => `${kind}${(djb2(text) >>> 0).toString(36)}-${text.length.toString(36)}`

function jsonOf(data: unknown): string {
  try {
    return JSON.stringify(data) ?? ""
  } catch {
    return ""
  }
}
