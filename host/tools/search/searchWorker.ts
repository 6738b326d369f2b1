import { answerCalls } from "../../worker.ts"
import { findDocuments } from "./findDocuments.ts"
import { listFolder } from "./listFolder.ts"
import { countInFile, countMatches, planSearch, showMatches } from "./searchFiles.ts"

const tasks = { countInFile, countMatches, findDocuments, listFolder, planSearch, showMatches }
export type SearchTasks = typeof tasks

answerCalls(tasks)
