import { asText, type JsonRecord, parseJson, recordOf } from "../../common/json.ts"
import type { ToolResult } from "../../common/records/tools.ts"

// Where the host writes what background commands say, for their agent to read. They end with the application, so that
// nothing has to be kept.

const logsByChat = new Map<string, readonly string[]>()

/** Only for such a command the host itself writes the answer, so that no program can name another file there. */
export function noteCommandLog(name: string, args: JsonRecord, answer: ToolResult, chatId = ""): void {
  if (name !== "run_shell" || asText(args.background) !== "true" || !answer.ok) return
  const log = asText(recordOf(parseJson(answer.result ?? "")).log)
  if (log) logsByChat.set(chatId, [...(logsByChat.get(chatId) ?? []), log])
}

/** Those of the chat, and of workflows, whose steps belong to no chat. */
export const commandLogsOf = (chatId: string): readonly string[] =>
  ["", chatId].flatMap((id) => logsByChat.get(id) ?? [])
