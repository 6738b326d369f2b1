import { answerCalls } from "../worker.ts"
import { countPages, drawPage, readPages } from "./pages.ts"

const tasks = { countPages, drawPage, readPages }
export type PdfTasks = typeof tasks

answerCalls(tasks)
