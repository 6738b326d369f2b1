import { answerCalls } from "../worker.ts"
import { checkText } from "./check/checkText.ts"
import { docxToHtml, markdownToHtml } from "./docRender.ts"

const tasks = { checkText, markdownToHtml, docxToHtml }
export type DocumentTasks = typeof tasks

answerCalls(tasks)
