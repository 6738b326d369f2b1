import { nanoid } from "nanoid"
import { messageOf } from "../../../common/failure.ts"
import { type JsonRecord, listOf, textOf } from "../../../common/json.ts"
import { smallModel } from "../../../common/models/ownModels.ts"
import { refuseCut } from "../../../common/models/wholeAnswer.ts"
import type { ToolResult } from "../../../common/records/tools.ts"
import { leavesFolder } from "../../../common/tools/paths.ts"
import { toolError } from "../../../common/tools/result.ts"
import { featuredModels } from "../../models/featuredModels.ts"
import { slugNamed } from "../../models/modelRows.ts"
import { completeLong, type OneShotRequest } from "../../models/oneShot.ts"
import { addHelperCost } from "../../state/chatCost.ts"
import { wait } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { chatInTurn } from "../../state/turns.ts"
import { acquireAgentSlot, isRateRefusal, releaseAgentSlot } from "../agents/runSlots.ts"
import type { AgentLoopCallbacks } from "../loop/agentLoop.ts"
import type { PageTool } from "../tools/pageTool.ts"
import { corpusExtractSchema } from "./corpusExtractSchema.ts"
import { listExtractFiles, notPlain } from "./documentFiles.ts"
import { extractorPrompt } from "./extractorPrompt.ts"
import { type LedgerRow, mergeLedgerRows, parseLedgerRows } from "./ledgerRows.ts"
import { writeLedger } from "./ledgerText.ts"
import { type FilePage, hasClippedLine, readPage } from "./readPages.ts"

const MAX_CORPUS_FILES = 400
const CHUNK_LINES = 1600
const MAX_EXTRACT_CHUNKS = 1000
const EXTRACT_WORKERS = 3
const RETRY_PAUSE_MS = 2000
const EXTRACTOR_MODEL = smallModel.slug

interface CorpusContext {
  readonly folder: string
  readonly callbacks: Pick<AgentLoopCallbacks, "onToolBegin" | "onToolEnd" | "registerCancel">
  readonly isAborted: () => boolean
  /** Hears what each request has cost. */
  readonly onCost?: OneShotRequest["onCost"]
}

/** Many small requests read a folder of documents; what they find is merged without a model. */
export const corpusExtract: PageTool = {
  schemas: [corpusExtractSchema],
  async run(_name, args, { chatId, run }) {
    // A model remembers the tool from an earlier turn. It costs hundreds of requests, which nobody has asked for since.
    const chat = useAppStore.getState().chats[chatId]
    if (!chat || chatInTurn(chat, run.turn).deepDive !== "low") return undefined
    return runCorpusExtract(args, { ...run, onCost: (costUsd) => addHelperCost(chatId, costUsd) })
  },
}

export async function runCorpusExtract(args: JsonRecord, context: CorpusContext): Promise<ToolResult> {
  const given = listOf(args.paths)
  const paths = given.length ? given.map((path) => textOf(path).trim()).filter(Boolean) : ["."]
  if (!paths.length) {
    return toolError(
      "paths must be strings (files or folders relative to the working folder), or omitted to sweep the whole working folder.",
    )
  }
  const outside = paths.filter(leavesFolder)
  if (outside.length) {
    return toolError(
      `corpus_extract only reads inside the working folder — rejected: ${outside.join(", ")}. Use paths relative to the working folder (no absolute paths, no "..").`,
    )
  }

  const { folder, isAborted } = context
  const { files, others, notes: listing, isCapped } = await listExtractFiles(paths, folder, MAX_CORPUS_FILES)
  const notes = [...listing, ...notPlain(others, CONVERT_FIRST), ...(isCapped ? [CAPPED] : [])]
  if (!files.length) {
    const searched = `No extractable files (.md/.txt/.markdown) found under: ${paths.join(", ")}.`
    return toolError([searched, ...notes].join(" "))
  }
  const found = await extractAll(files, args, context)
  if (isAborted()) return toolError("corpus_extract aborted by the user - partial results discarded.")
  if (found.isCut) notes.push(BUDGET_SPENT)
  if (!found.chunks) {
    const reasons = [...notes, ...found.failures].join("; ") || "The matched files were empty."
    return toolError(`No content could be extracted. ${reasons}`)
  }
  const failed = found.failures.toSorted().map((failure) => `FAILED ${failure} - coverage is incomplete there.`)
  const rows = mergeLedgerRows(found.rows)
  return {
    ok: true,
    result: writeLedger({ files: files.length, chunks: found.chunks, rows, notes: [...notes, ...failed] }),
  }
}

const CONVERT_FIRST = "Convert them with convert_document and run this again, or read them with read_file."
const CAPPED =
  "corpus capped at 400 files - MORE FILES EXIST and are NOT covered; re-run with paths scoped to the remainder."
const BUDGET_SPENT =
  "stopped at the 1000-chunk extraction budget - coverage is INCOMPLETE; re-run scoped via paths for the uncovered files."

interface Extraction {
  readonly rows: readonly LedgerRow[]
  readonly failures: readonly string[]
  readonly chunks: number
  /** There was more to read than one call may. */
  readonly isCut: boolean
}

async function extractAll(
  files: readonly string[],
  args: JsonRecord,
  { folder, callbacks, isAborted, onCost }: CorpusContext,
): Promise<Extraction> {
  const runId = nanoid(6)
  const system = extractorPrompt(textOf(args.instruction).trim())
  const model = extractorModel(textOf(args.model).trim())
  const rows: LedgerRow[] = []
  const failures: string[] = []
  const running = new Set<() => void>()
  callbacks.registerCancel(() => {
    for (const cancel of running) cancel()
  })
  let nextFile = 0
  let chunks = 0
  let isCut = false

  async function work(): Promise<void> {
    while (nextFile < files.length && !isAborted() && !isCut) await readFile(files[nextFile++]!)
  }

  async function readFile(path: string): Promise<void> {
    for (let offset: number | undefined = 1; offset !== undefined && !isAborted(); ) {
      let page: FilePage | null
      try {
        page = await readPage(path, offset, CHUNK_LINES, folder)
      } catch (error) {
        failures.push(`read ${path}: ${messageOf(error)}`)
        return
      }
      if (page && hasClippedLine(page)) failures.push(`read ${path}:${page.start}-${page.end}: a line is too long`)
      if (page && /^ *\d+\t.*\S/m.test(page.body)) {
        if (chunks >= MAX_EXTRACT_CHUNKS) {
          isCut = true
          return
        }
        await extract(path, page, chunks++)
      }
      offset = page?.nextOffset
    }
  }

  async function extract(path: string, { start, end, body }: FilePage, chunk: number): Promise<void> {
    const label = `extract · ${path} (lines ${start}-${end})`
    const step = {
      id: `cx_${runId}_${chunk}`,
      name: "sub_agent",
      arguments: JSON.stringify({ description: label, name: label }),
    }
    callbacks.onToolBegin(step)
    const user = `File: ${path}\nChunk: lines ${start}-${end} (cite these line numbers)\n\n${body}`
    const { answer, error } = await ask(user)
    const found = parseLedgerRows(answer, path)
    rows.push(...found)
    if (error) failures.push(`extract ${path}:${start}-${end}: ${error}`)
    const count = `${found.length} row(s) from ${path}:${start}-${end}`
    callbacks.onToolEnd(step, error ? `ERROR: ${error} ${count}` : count, !error)
  }

  /** With an error too the answer may hold something. */
  async function ask(user: string): Promise<{ readonly answer: string; readonly error: string }> {
    let answer = ""
    let error = "aborted"
    for (const isLast of [false, true]) {
      await acquireAgentSlot()
      const cancels: (() => void)[] = []
      try {
        if (isAborted()) break
        const found = await completeLong({ model, system, user, temperature: 0, onCost }, (cancel) => {
          cancels.push(cancel)
          running.add(cancel)
        })
        answer = found.text
        refuseCut(found.finishReason || "length")
        return { answer, error: "" }
      } catch (failure) {
        error = messageOf(failure)
      } finally {
        for (const cancel of cancels) running.delete(cancel)
        releaseAgentSlot()
      }
      if (isLast || !isRateRefusal(error)) break
      await wait(RETRY_PAUSE_MS)
    }
    return { answer, error }
  }

  await Promise.all(Array.from({ length: Math.min(EXTRACT_WORKERS, files.length) }, work))
  return { rows, failures, chunks, isCut }
}

function extractorModel(wanted: string): string {
  if (!wanted) return EXTRACTOR_MODEL
  return slugNamed(wanted, featuredModels) ?? (wanted.includes("/") ? wanted : EXTRACTOR_MODEL)
}
