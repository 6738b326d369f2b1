import { parseJson, recordOf } from "../../../common/json.ts"
import type { Chat, TurnTranscript } from "../../../common/records/chat.ts"
import { accessClassOf } from "../../../common/tools/access.ts"
import { getBridge } from "../../bridge.ts"
import { workingFolder } from "../../state/folders.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"

type Transcripts = ReadonlyMap<string, TurnTranscript>

/** The files that were attached, read or written earlier in the chat, and that others have changed since it last did so. */
export const changedFiles = async (chat: Chat, transcripts: Transcripts): Promise<readonly string[]> =>
  (await lookAtFiles(chat, transcripts)).changed

/** What stays of the transcripts when they are summed up: up to when the chat knows each file. */
export async function knownFileTimes(chat: Chat, transcripts: Transcripts): Promise<Readonly<Record<string, number>>> {
  const now = Date.now()
  const { lastAt, changed } = await lookAtFiles(chat, transcripts)
  return Object.fromEntries([...lastAt].map(([path, at]) => [path, changed.includes(path) ? at : now]))
}

/** What changed while one of the chat's own commands ran was changed by that. */
async function lookAtFiles(chat: Chat, transcripts: Transcripts) {
  const earlier = chat.messages.slice(
    0,
    chat.messages.findLastIndex(({ role }) => role === "user"),
  )
  // What is attached is read anew for each message.
  const sentAt = earlier.findLast(({ role }) => role === "user")?.createdAt ?? 0
  const attached = earlier.flatMap(({ attachments = [] }) => attachments.flatMap(({ path }) => path ?? []))
  const calls = [...transcripts.values()].flatMap(finishedCalls)
  const called = new Map(calls.flatMap(({ files, to }) => files.map((path) => [path, to])))
  const summedUp = Object.entries(chat.compaction?.files ?? {})
  const lastAt = new Map([...attached.map((path) => [path, sentAt] as const), ...summedUp, ...called])
  if (lastAt.size === 0) return { lastAt, changed: [] }

  const paths = [...lastAt.keys()]
  const folder = workingFolder(useAppStore.getState(), chat.id)
  const { changeTimes, realPlaces } = getBridge() ?? {}
  const times = (await quietly(changeTimes?.(folder, paths))) ?? []
  const changed = paths.filter((path, index) => {
    const time = times[index] ?? 0
    const isOwn = calls.some(({ from, to, changesFiles }) => changesFiles && from <= time && time <= to)
    return time > lastAt.get(path)! && !isOwn
  })
  if (changed.length === 0) return { lastAt, changed }

  // A file may have been read since by another path.
  const names = new Set(changed.map(fileName))
  const alike = paths.filter((path) => names.has(fileName(path)))
  const places = (await quietly(realPlaces?.(folder, [], alike))) ?? []
  const placeOf = (path: string) => places[alike.indexOf(path)] ?? path
  const current = new Set(alike.filter((path) => called.has(path) && !changed.includes(path)).map(placeOf))
  return { lastAt, changed: changed.filter((path) => !current.has(placeOf(path))) }
}

const fileName = (path: string) => path.split(/[\\/]/).at(-1)

/** The calls that have run, each with the files that it has read or written. */
function finishedCalls(transcript: TurnTranscript) {
  // Each call is stored with its result, in the same order.
  const results = transcript.filter(({ role }) => role === "tool")
  return transcript
    .flatMap(({ tool_calls = [] }) => tool_calls)
    .flatMap(({ function: { name, arguments: written } }, index) => {
      const { ranAt, files = [] } = results[index] ?? {}
      if (!ranAt) return []
      const args = recordOf(parseJson(written))
      const [from, to] = ranAt
      const changesFiles = name === "run_tools" || /write|shell/.test(accessClassOf(name, args))
      return [{ from, to, changesFiles, files }]
    })
}
