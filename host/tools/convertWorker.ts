import { answerCalls } from "../worker.ts"
import { htmlToMarkdown } from "./pageText.ts"

const tasks = { htmlToMarkdown }
export type ConvertTasks = typeof tasks

answerCalls(tasks)
