const ACCENT_KEYWORDS: readonly (readonly [words: RegExp, hex: string, name: string])[] = [
  [/teal|turquoise|cyan|aqua/i, "#2DD4BF", "ocean teal"],
  [/purple|violet|lavender|lilac/i, "#A78BFA", "soft violet"],
  [/red|crimson|scarlet/i, "#F87171", "signal red"],
  [/orange|sunset|amber/i, "#FBA74B", "sunset orange"],
  [/pink|magenta|rose/i, "#F472B6", "electric rose"],
  [/green|forest|emerald|jade/i, "#34D399", "emerald"],
  [/gold|yellow/i, "#FACC15", "warm gold"],
  [/blue|navy|ocean|sky/i, "#60A5FA", "clear blue"],
  [/white|silver|gr[ea]y|black/i, "#9CA3AF", "quiet silver"],
]

/** The colour that an answer in words most likely means. */
export function guessAccent(answer: string): { readonly hex: string; readonly name: string } {
  const exact = /#[\da-f]{6}/i.exec(answer)?.[0]
  if (exact) return { hex: exact, name: "your exact shade" }
  const [, hex, name] = ACCENT_KEYWORDS.find(([words]) => words.test(answer)) ?? [/./, "#8B7CF6", "a color of our own"]
  return { hex, name }
}
