import type { Chat, CliEngineId, MessageSegment } from "../../../common/records/chat.ts"
import { CLI_ENGINES } from "../../models/engines.ts"
import { noSession } from "./session.ts"

export interface CommandAnswer {
  readonly segment: MessageSegment
  readonly changes?: Partial<Chat>
}

const statsCommands: Readonly<Record<string, string>> = {
  "/context": "Context",
  "/usage": "Usage",
  "/stats": "Usage",
  "/cost": "Cost",
}

/** Answers a command that the agent itself can't, because it has no terminal here; null for everything else. */
export function answerLocally(engine: CliEngineId, text: string, chat: Chat): CommandAnswer | null {
  const [command = ""] = text.trim().toLowerCase().split(/\s/, 1)
  const { name, commands } = CLI_ENGINES[engine]
  if (Object.hasOwn(statsCommands, command)) return { segment: statsSegment(statsCommands[command]!, name, chat) }
  if (command === "/clear") {
    return {
      segment: says(`Context cleared - the next message starts a fresh ${name} conversation. This transcript stays.`),
      changes: {
        ...noSession,
        cliPlaybookId: undefined,
        cliDeepDive: undefined,
        cliHistoryCutoff: chat.messages.length,
      },
    }
  }
  const known = commands.find((one) => one.name === command)
  if (known?.handling !== "unsupported") return null
  const { note, description } = known
  const terminalOnly = `\`${command}\` needs ${name}'s interactive terminal and isn't available here. (${description}.)`
  return { segment: says(note ?? terminalOnly) }
}

const says = (text: string): MessageSegment => ({ kind: "text", text })

function statsSegment(title: string, engine: string, { claudeStats, claudeModel, claudeEffort }: Chat): MessageSegment {
  return {
    kind: "stats",
    title,
    engine,
    ...(claudeStats ? { stats: claudeStats } : { note: `No ${engine} turns in this chat yet - send a message first.` }),
    model: claudeModel ?? `${engine} default`,
    ...(claudeEffort && { effort: claudeEffort }),
  }
}
