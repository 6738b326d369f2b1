import { pickByHash, times31 } from "../../../common/hash.ts"

const AVATAR_COLORS = [
  "#f59e0b",
  "#22d3ee",
  "#a78bfa",
  "#34d399",
  "#fb7185",
  "#facc15",
  "#60a5fa",
  "#f97316",
  "#4ade80",
  "#e879f9",
] as const

/** A person keeps one colour on every screen and every computer. */
export const avatarColor = (text: string): string => pickByHash(AVATAR_COLORS, times31(text))

/** One or two letters for a person without a picture. */
export function initialsOf(name: string | null | undefined, email: string | null | undefined): string {
  const words = (name ?? "").trim().split(/\s+/).filter(Boolean)
  const first = words[0]
  if (!first) return (email || "?").slice(0, 2).toUpperCase()
  const last = words.length > 1 ? words.at(-1)! : ""
  return (firstCharacter(first) + firstCharacter(last)).toUpperCase()
}

// A character may take two code units.
const firstCharacter = (word: string) => [...word][0] ?? ""
