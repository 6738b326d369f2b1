import { wholeLetters } from "../../common/wholeLetters.ts"

const MAX_TITLE_CHARS = 42

/** The provisional title of a chat, from its first message. */
export function chatTitleFromPrompt(text: string): string {
  const words = text
    .trim()
    .replace(/^\/[\w-]+\s*/, "")
    .replace(/\s+/g, " ")
    .trim()
  if (!words) return "New chat"
  return words.length > MAX_TITLE_CHARS ? `${wholeLetters(words, MAX_TITLE_CHARS).trimEnd()}…` : words
}
