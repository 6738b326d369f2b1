import { editDocx } from "../office/word/editDocx.ts"
import { inspectDocx } from "../office/word/inspectDocx.ts"
import { readDocx } from "../office/word/readDocx.ts"
import { answerCalls } from "../worker.ts"

const tasks = { editDocx, inspectDocx, readDocx }
export type OfficeTasks = typeof tasks

answerCalls(tasks)
