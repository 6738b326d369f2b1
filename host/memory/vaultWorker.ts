import { answerCalls } from "../worker.ts"
import { vaultTasks } from "./vaultTasks.ts"

answerCalls(vaultTasks)
