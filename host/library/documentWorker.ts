import { answerCalls } from "../worker.ts"
import { checkText } from "./check/checkText.ts"
import { markdownPage, wordPage } from "./documentPages.ts"

const tasks = { checkText, markdownPage, wordPage }
export type DocumentTasks = typeof tasks

answerCalls(tasks)
