import { answerCalls } from "../../worker.ts"
import { listFolder } from "./listFolder.ts"
import { countInFile, countMatches, planSearch, showMatches } from "./searchFiles.ts"

const tasks = { countInFile, countMatches, listFolder, planSearch, showMatches }
export type SearchTasks = typeof tasks

answerCalls(tasks)
