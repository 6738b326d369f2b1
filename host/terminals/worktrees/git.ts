import { messageOf } from "../../../common/failure.ts"
import { mustAnswer } from "../../files/answering.ts"
import { runProgram } from "../../processes/runProgram.ts"

export interface GitRunResult {
  readonly ok: boolean
  readonly output: string
  /** What git said of its failure, or why it did not run. */
  readonly errors: string
}

/** Runs git without a shell. Never rejects. */
export async function git(args: readonly string[], folder: string, timeoutMs = 30_000): Promise<GitRunResult> {
  try {
    await mustAnswer(folder)
    // Its messages are read, and shown to the user.
    const env = { ...process.env, LANGUAGE: "en" }
    const { code, output, errors, isTimedOut } = await runProgram("git", args, { cwd: folder, env, timeoutMs })
    return { ok: code === 0, output, errors: isTimedOut ? "git timed out" : errors.trim() }
  } catch (error) {
    return { ok: false, output: "", errors: messageOf(error) }
  }
}
