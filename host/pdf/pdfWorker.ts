import { answerCalls } from "../worker.ts"
import { pdfTasks, shareWork } from "./pdfTasks.ts"
import { readTogether } from "./readTogether.ts"

shareWork(readTogether)
answerCalls(pdfTasks)
