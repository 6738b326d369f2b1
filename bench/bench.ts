import { rmSync, truncateSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { type App, startApp } from "../test/app.ts"
import { bigChatPauses } from "./bigChat.ts"
import { desktopTimes } from "./desktop.ts"
import { documentTimes } from "./documents.ts"
import { searchTimes } from "./fileTools.ts"
import { libraryTimes } from "./library.ts"
import { longChatDelay } from "./longChat.ts"
import { transcriptTimes } from "./longTranscript.ts"
import { requestsWhileListing } from "./manyFiles.ts"
import { runListTimes } from "./manyRuns.ts"
import { memoryFigures } from "./memory.ts"
import { quitMegabytes } from "./quit.ts"
import { startTimes } from "./start.ts"
import { streamDelays } from "./streams.ts"
import { workspaceTimes } from "./workspace.ts"

/** Prints each figure beside the limit that a user would notice. */
const report = (name: string, value: number, unit: string, limit: number) => {
  const verdict = value <= limit ? "ok  " : "SLOW"
  console.log(`${verdict} ${`${value.toPrecision(3)} ${unit}`.padStart(12)}  ${name} (limit: ${limit} ${unit})`)
}

const ROUNDS = 5
const MEDIA_BYTES = 64_000_000

for (const workspace of ["signed out", "empty", "1,000 chats"] as const) {
  const times = await startTimes(workspace)
  const [own, empty] = [median(times.own), median(times.empty)]
  report(`from start to a usable page, against an empty browser window: ${workspace}`, own / empty, "×", 1.5)
  console.log(
    `     (${own.toFixed(0)} ms and ${empty.toFixed(0)} ms; all chats after ${median(times.whole).toFixed(0)} ms)`,
  )
}

report("listing 17,000 runs of a workflow, in the account server, median", median(runListTimes(ROUNDS)), "ms", 100)

const app = await startApp()
try {
  await benchRequests(app)
  await benchLargeFile(app)
  await benchSaves(app)
  const search = await searchTimes(app, ROUNDS)
  const searchRatio = median(search.own) / median(search.program)
  report("searching 50,000 files, against ripgrep or else grep", searchRatio, "×", 3)
  const listing = Math.max(...(await requestsWhileListing(app)))
  report("the longest small request while a folder of 50,000 files is listed", listing, "ms", 100)
  const documents = await documentTimes(app)
  report("changing a sentence in a Word file of 500 pages", documents.wordEdit / 1000, "s", 1)
  report("marking 100 phrases in a PDF of 500 pages", documents.pdfMarks / 1000, "s", 5)
  report("small requests meanwhile, 95 of 100", percentile(documents.requests, 0.95), "ms", 50)
  const memory = await memoryFigures(app)
  report("opening a vault of 10,000 notes", memory.openMs / 1000, "s", 1)
  report("searching it for three words, median", median(memory.searchMs), "ms", 50)
  report("recalling from it, median", median(memory.recallMs), "ms", 50)
  await app.signUp()
  const name = "from a message to its model request, in a chat of 1,000 messages and 200 tool results"
  report(name, await longChatDelay(app, ROUNDS), "ms", 50)
  const library = await libraryTimes(app)
  report("listing 500 documents of the Library, median", median(library.list), "ms", 100)
  report("the picture of a document's card, median", median(library.card), "ms", 1000)
  report("opening the Library with them", library.view, "ms", 300)
} finally {
  await app.close()
}
report(
  "from a model's byte to the page, 20 answers at once, 95 of 100",
  percentile(await streamDelays(20), 0.95),
  "ms",
  20,
)

const times = await workspaceTimes()
report("a streamed word among 1,000 chats of 60 messages, median", times.word, "ms", 4)
report("creating a chat there, median", times.create, "ms", 16)
report("selecting a chat there, median", times.select, "ms", 16)
report("moving a chat there, median", times.move, "ms", 16)
report("frames while the sidebar scrolls there, against the window at rest", times.frames.scrolling, "×", 1.5)
report("frames while the sidebar is filtered there, against the window at rest", times.frames.filtering, "×", 1.5)

const pauses = await bigChatPauses()
report("the longest pause of the page after a message in a chat of 8 MB, median", median(pauses.message), "ms", 50)
report("the same while an answer streams there", median(pauses.stream), "ms", 50)
report("what a quit writes when none of 3,000 chats has changed", await quitMegabytes(), "MB", 1)

const transcript = await transcriptTimes()
report("opening a chat of 1,000 messages with code and tables, to its last screen", transcript.open, "ms", 150)
report("a key in its message box, 95 of 100", transcript.key, "ms", 16)
report("the longest frame while an answer streams 300 words a second there", transcript.longestFrame, "ms", 50)
report("taking a waiting message of 3,000 lines back there", transcript.takeBack, "ms", 200)
report("picking a mention behind them", transcript.mention, "ms", 200)

const desktop = await desktopTimes(ROUNDS)
if (desktop) {
  report("from asking for a machine until it takes input", desktop.machine / 1000, "s", 5)
  report("reading the controls of a window, median", median(desktop.read), "ms", 500)
  report("a click with the real mouse and the picture after it, median", median(desktop.click), "ms", 500)
} else console.log("     The desktop is not measured: `npm test` installs its programs.")

async function benchRequests(app: App): Promise<void> {
  const times = await app.page<number[]>(`(async () => {
    const times = []
    for (let round = 0; round < 2000; round++) {
      const start = performance.now()
      await pmr.appProfile()
      times.push(performance.now() - start)
    }
    return times
  })()`)
  report("a small request to the host, median", median(times), "ms", 1)
}

async function benchLargeFile(app: App): Promise<void> {
  const file = join(app.work, "film.mp4")
  writeFileSync(file, "")
  truncateSync(file, MEDIA_BYTES)
  const { large, small } = await app.page<{ large: number; small: number[] }>(`(async () => {
    const start = performance.now()
    let large = 0
    const reading = pmr.readMediaDataUrl(${JSON.stringify(file)}).then((url) => {
      if (url.length < ${MEDIA_BYTES}) throw new Error("The file did not arrive whole.")
      large = performance.now() - start
    })
    const small = []
    while (!large) {
      const asked = performance.now()
      await pmr.appProfile()
      small.push(performance.now() - asked)
      await new Promise((resolve) => setTimeout(resolve, 5))
    }
    await reading
    return { large, small }
  })()`)
  report("a file of 64 MB as a data URL in the page", large / 1000, "s", 3)
  report("small requests meanwhile, 95 of 100", percentile(small, 0.95), "ms", 50)
}

/** A workspace of 1,000 chats in which one has changed. */
async function benchSaves(app: App): Promise<void> {
  const patch = (ids: string, full: boolean) => `pmr.appState.patch({ chats: Object.fromEntries(${ids}.map((id) => [id,
    { id, projectId: "p", title: "t", messages: [{ id: "m", text: "x".repeat(20000) }] }])), full: ${full} })`
  const all = await timeOf(() => app.page(patch("Array.from({ length: 1000 }, (_, n) => 'chat' + n)", true)))
  const times: number[] = []
  for (let round = 0; round < 20; round++) times.push(await timeOf(() => app.page(patch("['chat7']", false))))
  report("saving one changed chat among 1,000, against saving all", median(times) / all, "×", 0.02)
  rmSync(join(app.userData, "appstate"), { recursive: true })
}

async function timeOf(act: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await act()
  return performance.now() - start
}

// Declared as functions, since the measuring above begins before this line is reached.
function percentile(values: readonly number[], part: number): number {
  return [...values].sort((a, b) => a - b)[Math.floor(values.length * part)] ?? Number.NaN
}

function median(values: readonly number[]): number {
  return percentile(values, 0.5)
}
