import { answerCalls } from "../worker.ts"
import { htmlToMarkdown } from "./pageText.ts"
import { wordToMarkdown } from "./wordText.ts"

const tasks = { htmlToMarkdown, wordToMarkdown }
export type ConvertTasks = typeof tasks

answerCalls(tasks)
