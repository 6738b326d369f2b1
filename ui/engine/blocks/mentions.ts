import type { Mention } from "../../../common/records/chat.ts"
import { connectorsById } from "../../models/connectors.ts"

export function mentionsBlock(mentions: readonly Mention[]): string {
  const lines = mentions.filter((mention) => mention.kind !== "skill").map((mention) => `- ${mentionText(mention)}`)
  if (!lines.length) return ""
  return `<mentions>\nThe user @-mentioned the following for this message:\n${lines.join("\n")}\n</mentions>`
}

function mentionText({ kind, ref }: Mention): string {
  if (kind === "folder") {
    return `Working directory \`${ref}\` — the user is giving you permission to read and edit files there with your file tools. Treat it as a relevant working location for this task.`
  }
  return (
    connectorsById.get(ref)?.mentionText ??
    `The \`${ref}\` tool — the user is giving you permission to use it for this task.`
  )
}
