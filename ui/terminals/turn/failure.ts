import type { Chat, SegmentOf } from "../../../common/records/chat.ts"
import { CLI_ENGINES } from "../../models/engines.ts"
import { classifyCliError } from "../cliErrors.ts"

/** What becomes of a turn that an agent could not finish. */
export interface TurnFailure {
  readonly card: SegmentOf<"cli_error">
  /** What helps at once: the same turn again, or first a sign-in or an update. */
  readonly remedy?: "retry" | "recover"
  readonly refusedModel?: string
}

/** Agents forget sessions after some weeks; then the conversation is told anew. */
export const isLostSession = (error: string): boolean =>
  /no conversation found|session.{0,20}not found|resuming session|could not be reopened|no rollout found|not found locally/i.test(
    error,
  )

export function failureOf(error: string, engine: keyof typeof CLI_ENGINES, userText: string, chat: Chat): TurnFailure {
  const { name } = CLI_ENGINES[engine]
  const { kind, message, modelId = chat.claudeModel } = classifyCliError(error)
  const card = { kind: "cli_error", engine, userText } as const
  switch (kind) {
    case "model_unsupported": {
      const said = `The model${modelId ? ` “${modelId}”` : ""} isn't available on your ${name} account — switched to your default and retrying.`
      return {
        card: { ...card, mode: "info", message: said, ...(modelId && { modelId }) },
        remedy: "retry",
        ...(modelId && { refusedModel: modelId }),
      }
    }
    case "auth":
      return {
        card: { ...card, mode: "auth", message: `Your ${name} sign-in needs to be refreshed.` },
        remedy: "recover",
      }
    case "version_outdated":
      return { card: { ...card, mode: "version", message: `Your ${name} CLI is out of date.` }, remedy: "recover" }
    default:
      return { card: { ...card, mode: "info", message: message || error } }
  }
}
