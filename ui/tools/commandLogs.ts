import { asText, type JsonRecord, listOf, parseJson, recordOf } from "../../common/json.ts"
import type { ToolResult } from "../../common/records/tools.ts"

// Where the host writes what background commands say, for their agent to read. The commands outlive a reload of the
// page, and end with the application.

const STORAGE_KEY = "pmr-command-logs"
const logsByChat = (): JsonRecord => recordOf(parseJson(sessionStorage.getItem(STORAGE_KEY) ?? ""))
const logsIn = (logs: JsonRecord, chatId: string): readonly string[] => listOf(logs[chatId]).map(asText)

/** Only for such a command the host itself writes the answer, so that no program can name another file there. */
export function noteCommandLog(name: string, args: JsonRecord, answer: ToolResult, chatId = ""): void {
  if (name !== "run_shell" || asText(args.background) !== "true" || !answer.ok) return
  const log = asText(recordOf(parseJson(answer.result ?? "")).log)
  if (!log) return
  const logs = logsByChat()
  sessionStorage.setItem(STORAGE_KEY, JSON.stringify({ ...logs, [chatId]: [...logsIn(logs, chatId), log] }))
}

/** Those of the chat, and of workflows, whose steps belong to no chat. */
export function commandLogsOf(chatId: string): readonly string[] {
  const logs = logsByChat()
  return ["", chatId].flatMap((id) => logsIn(logs, id))
}
