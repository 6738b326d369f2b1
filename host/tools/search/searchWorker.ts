import { answerCalls } from "../../worker.ts"
import { countInFile, countMatches, planSearch, showMatches } from "./searchFiles.ts"

const tasks = { countInFile, countMatches, planSearch, showMatches }
export type SearchTasks = typeof tasks

answerCalls(tasks)
