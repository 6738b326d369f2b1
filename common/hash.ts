/** Colours of people in shared documents, and of launch profiles. */
const AUTHOR_COLORS = ["#f59e0b", "#22d3ee", "#a78bfa", "#34d399", "#fb7185", "#facc15", "#60a5fa", "#f97316"] as const

/** The same text has the same colour on every screen and every computer. */
export function authorColor(text: string): string {
  return pickByHash(AUTHOR_COLORS, times31(text))
}

/** All hashes run over UTF-16 code units and answer signed 32-bit numbers; `>>> 0` reads them unsigned. */
export function times31(text: string): number {
  let hash = 0
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 31) + text.charCodeAt(i)) | 0
  return hash
}

export function djb2(text: string): number {
  let hash = 5381
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 33) + text.charCodeAt(i)) | 0
  return hash
}

export function fnv1a(text: string): number {
  let hash = 2166136261 | 0
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619)
  return hash
}

export function pickByHash<Value>(values: readonly Value[], hash: number): Value {
  return values[Math.abs(hash) % values.length]!
}
