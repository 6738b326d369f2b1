import { open, readdir } from "node:fs/promises"
import { join } from "node:path"
import { type JsonRecord, parseJson, recordOf } from "../../../common/json.ts"

const TAIL_BYTES = 1024 * 1024

/**
 * The newest count of tokens in Codex's own record of a thread: `total_token_usage`, `last_token_usage` and
 * `model_context_window`. Its output has only the sum over all calls of all turns, which tells neither what one turn has
 * used nor how full the context is. Empty when there is none to be read.
 */
export async function readThreadTokens(home: string, threadId: string): Promise<JsonRecord> {
  const folder = join(process.env.CODEX_HOME || join(home, ".codex"), "sessions")
  try {
    const name = (await readdir(folder, { recursive: true })).find((path) => path.endsWith(`-${threadId}.jsonl`))
    if (!name) return {}
    await using file = await open(join(folder, name))
    const { size } = await file.stat()
    const length = Math.min(size, TAIL_BYTES)
    const { buffer } = await file.read(Buffer.alloc(length), 0, length, size - length)
    const counts = buffer
      .toString("utf8")
      .split("\n")
      .filter((line) => line.includes('"total_token_usage"'))
      .map((line) => recordOf(recordOf(recordOf(parseJson(line)).payload).info))
    return counts.findLast((info) => info.total_token_usage) ?? {}
  } catch {
    return {}
  }
}
