import type { Routine } from "../../common/records/automation.ts"

/** What a run cannot do without; null when it is all there. */
export function missingInRoutine({ prompt, target }: Pick<Routine, "prompt" | "target">): string | null {
  if (!prompt.trim()) return "Write the prompt first"
  return target?.kind === "chat" && !target.chatId ? "Pick a chat first" : null
}
