import { parseJson, recordOf } from "../../../common/json.ts"
import type { Chat, TurnTranscript } from "../../../common/records/chat.ts"
import { pathArguments } from "../../../common/tools/access.ts"
import { getBridge } from "../../bridge.ts"
import { workingFolder } from "../../state/folders.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"

/** The files that were attached, read or written earlier in the chat, and that others have changed since its last turn. */
export async function changedFiles(
  chat: Chat,
  transcripts: ReadonlyMap<string, TurnTranscript>,
): Promise<readonly string[]> {
  const { changeTimes, chatContext } = getBridge() ?? {}
  const earlier = chat.messages.slice(
    0,
    chat.messages.findLastIndex(({ role }) => role === "user"),
  )
  const attached = earlier.flatMap(({ attachments = [] }) => attachments.flatMap(({ path }) => path ?? []))
  const calls = [...transcripts.values()].flat().flatMap(({ tool_calls = [] }) => tool_calls)
  const named = calls.flatMap((call) => pathArguments(call.function.name, recordOf(parseJson(call.function.arguments))))
  const paths = [...new Set([...attached, ...named])]
  const answeredAt = paths.length > 0 && (await quietly(chatContext?.lastAt?.(chat.id)))
  if (!answeredAt) return []
  const times = (await quietly(changeTimes?.(workingFolder(useAppStore.getState(), chat.id), paths))) ?? []
  return paths.filter((_, index) => (times[index] ?? 0) > answeredAt)
}
