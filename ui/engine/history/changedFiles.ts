import { parseJson, recordOf } from "../../../common/json.ts"
import type { Chat, TurnTranscript } from "../../../common/records/chat.ts"
import { accessClassOf } from "../../../common/tools/access.ts"
import { getBridge } from "../../bridge.ts"
import { workingFolder } from "../../state/folders.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"

type Transcripts = ReadonlyMap<string, TurnTranscript>
type FileDates = Readonly<Record<string, number>>

/** Those of the paths that lead to a file, each with its date. */
export async function fileDates(folder: string | null | undefined, paths: readonly string[]): Promise<FileDates> {
  const dates = paths.length > 0 ? await quietly(getBridge()?.fileDates?.(folder ?? "", paths)) : []
  return Object.fromEntries(paths.flatMap((path, index) => (dates?.[index] ? [[path, dates[index]]] : [])))
}

/** The files that were attached, read or written earlier in the chat, and that others have changed since it last did so. */
export const changedFiles = async (chat: Chat, transcripts: Transcripts): Promise<readonly string[]> =>
  (await lookAtFiles(chat, transcripts)).changed

/** What stays of the transcripts when they are summed up: the date of each file as the chat knows it. */
export async function knownFileDates(chat: Chat, transcripts: Transcripts): Promise<FileDates> {
  const { known, dates, changed } = await lookAtFiles(chat, transcripts)
  const knownDate = (path: string, before: number | null) =>
    (changed.includes(path) ? before : (dates[path] ?? before)) ?? 0
  return Object.fromEntries([...known].map(([path, before]) => [path, knownDate(path, before)]))
}

/** What changed while one of the chat's own commands ran was changed by that. */
async function lookAtFiles(chat: Chat, transcripts: Transcripts) {
  const earlier = chat.messages.slice(
    chat.compaction?.through ?? 0,
    chat.messages.findLastIndex(({ role }) => role === "user"),
  )
  // What is attached is read anew for each message.
  const sentAt = earlier.findLast(({ role }) => role === "user")?.createdAt ?? 0
  const attached = earlier.flatMap(({ attachments = [] }) => attachments.flatMap(({ path }) => path ?? []))
  const calls = [...transcripts.values()].flatMap(finishedCalls)
  const called = new Map(calls.flatMap(({ files }) => Object.entries(files)))
  // What was cleared is told by no summary.
  const summedUp = Object.entries((chat.compaction?.summary && chat.foldedFiles) || {})
  const known = new Map([...summedUp, ...attached.map((path) => [path, null] as const), ...called])

  const paths = [...known.keys()]
  const folder = workingFolder(useAppStore.getState(), chat.id)
  const dates = await fileDates(folder, paths)
  const changed = paths.filter((path) => {
    const [date, before] = [dates[path], known.get(path)]
    if (date === undefined || date === before || (before === null && date <= sentAt)) return false
    return !calls.some(({ from, to, changesFiles }) => changesFiles && from <= date && date <= to)
  })
  if (changed.length === 0) return { known, dates, changed }

  // A file may have been read since by another path.
  const names = new Set(changed.map(fileName))
  const alike = paths.filter((path) => names.has(fileName(path)))
  const places = (await quietly(getBridge()?.realPlaces?.(folder, [], alike))) ?? []
  const placeOf = (path: string) => places[alike.indexOf(path)] ?? path
  const current = new Set(alike.filter((path) => called.has(path) && !changed.includes(path)).map(placeOf))
  return { known, dates, changed: changed.filter((path) => !current.has(placeOf(path))) }
}

const fileName = (path: string) => path.split(/[\\/]/).at(-1)

/** The calls that have run, each with the files that it has read or written. */
function finishedCalls(transcript: TurnTranscript) {
  // Each call is stored with its result, in the same order.
  const results = transcript.filter(({ role }) => role === "tool")
  return transcript
    .flatMap(({ tool_calls = [] }) => tool_calls)
    .flatMap(({ function: { name, arguments: written } }, index) => {
      const { ranAt, files = {} } = results[index] ?? {}
      if (!ranAt) return []
      const args = recordOf(parseJson(written))
      const [from, to] = ranAt
      const changesFiles =
        name === "run_tools" || name === "convert_document" || /write|shell/.test(accessClassOf(name, args))
      return [{ from, to, changesFiles, files }]
    })
}
