import { answerCalls } from "../worker.ts"
import { checkText } from "./check/checkText.ts"
import { docxToHtml, textToHtml } from "./docRender.ts"

const tasks = { checkText, textToHtml, docxToHtml }
export type DocumentTasks = typeof tasks

answerCalls(tasks)
