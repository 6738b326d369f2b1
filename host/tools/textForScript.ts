import type { FileHandle } from "node:fs/promises"
import type { ReadPart } from "../../common/tools/knownVersions.ts"
import { SCRIPT_TEXT_CHARS } from "../../common/tools/result.ts"
import { HiddenText, type Secret } from "../credentials/hiddenText.ts"
import { decodeText, readLines } from "../files/textFile.ts"

interface ScriptText {
  readonly text: string
  readonly part: ReadPart
}

/** What a program gets of a text file: the lines that it asks for as they are, with nothing added or cut. */
export async function textForScript(
  file: FileHandle,
  path: string,
  first: number,
  limit: number,
  secrets: readonly Secret[],
): Promise<ScriptText> {
  if ((await file.stat()).size > SCRIPT_TEXT_CHARS) return linesOfHugeFile(file, path, first, limit, secrets)
  const text = withPlainEnds(decodeText(await file.readFile()).text)
  const last = first + limit - 1
  let [start, end, total] = [text.length, text.length, 0]
  for (let at = 0; at < text.length; ) {
    total++
    if (total === first) start = at
    const lineFeed = text.indexOf("\n", at)
    at = lineFeed < 0 ? text.length : lineFeed + 1
    if (total === last) end = at
  }
  const part = { first, last: Math.min(last, total), total }
  return { text: new HiddenText(text, secrets).slice(start, end), part }
}

/** write_file puts the returns back. Where only some lines have them, nobody could: there they stay. */
const withPlainEnds = (text: string): string => (hasPlainEnds(text) ? text : text.replaceAll("\r\n", "\n"))

/** Whether some of its lines end without a return. */
export const hasPlainEnds = (text: string): boolean => /(?<!\r)\n/.test(text)

async function linesOfHugeFile(
  file: FileHandle,
  path: string,
  first: number,
  limit: number,
  secrets: readonly Secret[],
): Promise<ScriptText> {
  if (limit === Number.POSITIVE_INFINITY)
    throw new Error(
      `${path} is too long for a script, which can hold ${SCRIPT_TEXT_CHARS} characters of it. Read some of its lines with offset and limit, or search and change it with run_shell.`,
    )
  const { lines, total } = await readLines(file, first, limit, SCRIPT_TEXT_CHARS)
  const text = lines.map((line) => `${line.text}\n`).join("")
  return { text: new HiddenText(text, secrets).slice(), part: { first, last: first + lines.length - 1, total } }
}
