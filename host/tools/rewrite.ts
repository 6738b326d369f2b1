import { join } from "node:path"
import { parseJson, recordOf, textOf } from "../../common/json.ts"
import { number, text } from "../../common/tools/schema.ts"
import { getApiClient } from "../api/client.ts"
import { runProgram } from "../processes/runProgram.ts"
import { hostTool } from "./tool.ts"

// Each round is charged by the word, so a program on this computer judges the text in between.

const DEFAULT_ROUNDS = 3
const MAX_ROUNDS = 5
const JUDGE_LIMIT_MS = 60_000

const { PMR_HUMANIZER_PYTHON: python, PMR_HUMANIZER_DIR: judgeFolder } = process.env

/** Without the program that judges, the tool is not offered. */
export const canRewrite = Boolean(python && judgeFolder)

export const rewriteText = hostTool({
  name: "rewrite_text",
  description: "Rewrite a text so that it reads naturally and keeps its meaning. Each round costs credits.",
  parameters: {
    "text*": text(),
    max_rounds: number(`Default ${DEFAULT_ROUNDS}, at most ${MAX_ROUNDS}.`),
  },
  answersUnscrubbed: true,
  async run({ text: original, max_rounds = DEFAULT_ROUNDS }, { stop }) {
    const rounds = Math.min(MAX_ROUNDS, Math.max(1, Math.floor(max_rounds)))
    let best = await rewriteOnce(original, original, 0)
    let round = 1
    for (; round < rounds && !best.isGood && !stop?.aborted; round++) {
      const next = await rewriteOnce(best.text, original, round).catch(() => undefined)
      if (!next) break
      if (next.isGood || next.score > best.score) best = next
    }
    return JSON.stringify({ ok: true, text: best.text, rounds: round })
  },
})

interface Judged {
  readonly text: string
  readonly isGood: boolean
  readonly score: number
}

async function rewriteOnce(before: string, original: string, round: number): Promise<Judged> {
  const temperature = (7 + round) / 10
  const answer = await getApiClient()?.humanizerRewrite({ text: before, original, temperature })
  const rewritten = textOf(recordOf(answer).text)
  if (!rewritten) throw new Error("The text could not be rewritten.")
  // It has been paid for, so it counts also when nobody can judge it.
  const judged = await judge(rewritten, original).catch(() => ({ isGood: false, score: 0 }))
  return { text: rewritten, ...judged }
}

async function judge(rewritten: string, original: string): Promise<{ isGood: boolean; score: number }> {
  const { output } = await runProgram(python ?? "", [join(judgeFolder ?? "", "worker.py")], {
    cwd: judgeFolder,
    timeoutMs: JUDGE_LIMIT_MS,
    input: `${JSON.stringify({ text: rewritten, original })}\n`,
  })
  const { good, score } = recordOf(parseJson(output.trim().split("\n").at(-1) ?? ""))
  return { isGood: good === true, score: Number(score) || 0 }
}
