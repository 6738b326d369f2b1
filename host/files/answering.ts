import { stat, statfs } from "node:fs/promises"
import { dirname, resolve } from "node:path"
import { withTimeLimit } from "../timeLimit.ts"
import { LimitAtOnce } from "./limitAtOnce.ts"

// A network drive that has lost its connection ends no call, and each of them holds one of the threads by which Node.js
// reads all files. So whoever goes into a folder of the user asks here first whether its drive answers.

const SILENT_AFTER_MS = 10_000
const LOOK_EVERY_MS = 5_000
/** Far fewer than the host has threads: calls that a drive stops answering keep theirs until it is back. */
const CALLS_AT_ONCE = 12
const QUESTIONS_AT_ONCE = 4

interface Question {
  readonly askedAt: number
  readonly answer: Promise<void>
}

/** At most one for each folder, however many wait for it. */
const unanswered = new Map<string, Question>()

/** Rejects when the drive of one of the paths does not answer. They need not exist. */
export async function mustAnswer(...paths: readonly string[]): Promise<void> {
  await Promise.all(paths.map((path) => answerOf(resolve(path))))
}

const calls = new LimitAtOnce<number>(CALLS_AT_ONCE)
const questions = new LimitAtOnce<string>(QUESTIONS_AT_ONCE)

/** The same as long as the work goes on, which is then left to itself. Each drive gets only some of it at once. */
export async function whileAnswering<T>(paths: readonly string[], work: () => Promise<T>): Promise<T> {
  await mustAnswer(...paths)
  let looking: NodeJS.Timeout | undefined
  const silence = new Promise<never>((_, reject) => {
    looking = setInterval(() => void mustAnswer(...paths).catch(reject), LOOK_EVERY_MS)
  })
  let isGivenUp = false
  const begin = async () => {
    const drives = await Promise.all(paths.map((path) => driveOf(resolve(path))))
    // Whoever has been told of a failure must not find the work done later.
    return calls.run(drives, async () => (isGivenUp ? silence : work()))
  }
  try {
    return await Promise.race([begin(), silence])
  } finally {
    isGivenUp = true
    clearInterval(looking)
  }
}

/** The number that the system gives it. What does not exist yet lies where its folder does. */
async function driveOf(path: string): Promise<number> {
  const found = await stat(path).catch(() => null)
  if (found) return found.dev
  return dirname(path) === path ? 0 : driveOf(dirname(path))
}

/** Whether a folder is there. Rejects when its drive does not answer. */
export async function isFolder(path: string): Promise<boolean> {
  await mustAnswer(path)
  return stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  )
}

/** From the top, so that all who look for something on a silent drive wait for the same answer. */
async function answerOf(path: string): Promise<void> {
  const above = dirname(path)
  if (above !== path) await answerOf(above)
  const { askedAt, answer } = unanswered.get(path) ?? ask(path)
  const silence = `${path} does not answer. If it lies on a network drive, the connection may be lost.`
  await withTimeLimit(answer, askedAt + SILENT_AFTER_MS - Date.now(), silence)
}

function ask(path: string): Question {
  // Other than a look at the folder itself, this is never answered from memory. A refusal is an answer, too.
  const settle = () => void unanswered.delete(path)
  const question = {
    askedAt: Date.now(),
    answer: questions.run([dirname(path)], () => statfs(path)).then(settle, settle),
  }
  unanswered.set(path, question)
  return question
}
