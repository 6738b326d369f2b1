import { messageOf } from "../../../common/failure.ts"
import type { JsonRecord } from "../../../common/json.ts"
import type { ToolMeta } from "../../../common/records/tools.ts"
import { toolResultText } from "../../../common/tools/result.ts"
import { getBridge } from "../../bridge.ts"
import { leadsOutsideFolder } from "../../tools/permissions.ts"

/** Runs a tool of the host where nobody is asked, so inside the folder alone. Fails with the tool's own sentence. */
export async function invokeMainTool(name: string, args: JsonRecord, folder: string, meta?: ToolMeta): Promise<string> {
  if (await leadsOutsideFolder(name, args, folder)) throw new Error(`${args.path} is outside the working folder.`)
  const answer = await getBridge()?.invokeTool?.(name, args, folder, meta)
  if (!answer) throw new Error(`${name} is unavailable in this build`)
  if (!answer.ok) throw new Error(answer.error || toolResultText(answer))
  return toolResultText(answer)
}

export interface FilePage {
  readonly start: number
  readonly end: number
  /** With the line numbers. */
  readonly body: string
  /** Where the file goes on. */
  readonly nextOffset?: number
}

const FOOTER = /\n\n(\[Showing lines \d+-\d+ of \d+[^\n]*\])\s*$/
const NUMBERED_LINE = /^ *(\d+)\t/gm

/** Reads one page as `read_file` writes it; null when it holds no line. */
function parseReadFileChunk(text: string, offset: number): FilePage | null {
  const footer = FOOTER.exec(text)
  const body = footer ? text.slice(0, footer.index) : text
  const numbers = [...body.matchAll(NUMBERED_LINE)].map(([, number]) => Number(number))
  if (!numbers.length) return null
  const end = numbers.at(-1)!
  const page = { start: numbers[0]!, end, body }
  if (!footer?.[1]?.includes("The file continues")) return page
  const nextOffset = Number(/offset=(\d+)/.exec(footer[1])?.[1] ?? end + 1)
  // Anything else would read the same page for ever.
  return nextOffset > offset ? { ...page, nextOffset } : page
}

/** Whether a line of the page was too long even for this reader. */
export const hasClippedLine = ({ body }: FilePage): boolean => / …\[line clipped: \d+ chars\]$/m.test(body)

/** Stands before the lines, which no file can do: theirs have numbers. */
const OLD_COPY = /^\[[^\n]* is a text copy of [^\n]*, which has been changed since\.[^\n]*, path "([^\n]+)"\.\]\n/

/**
 * One page of a text file, with whole lines: a paragraph of a contract is one line. The text of a document that was changed
 * since it was converted is made anew first; one that can't be is not read.
 */
export async function readPage(path: string, offset: number, limit: number, folder: string): Promise<FilePage | null> {
  const read = () => invokeMainTool("read_file", { path, offset, limit }, folder, { wholeLines: true })
  let text = await read()
  const source = OLD_COPY.exec(text)?.[1]
  if (source) {
    await invokeMainTool("convert_document", { path: source, images: false }, folder).catch((error) => {
      throw new Error(`${source} was changed since, and could not be converted anew. ${messageOf(error)}`)
    })
    text = await read()
    if (OLD_COPY.test(text)) throw new Error(`${source} was changed since, and was not converted anew.`)
  }
  return parseReadFileChunk(text, offset)
}
