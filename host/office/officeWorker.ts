import { answerCalls } from "../worker.ts"
import { officeTasks } from "./officeTasks.ts"

answerCalls(officeTasks)
