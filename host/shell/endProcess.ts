import { setTimeout as wait } from "node:timers/promises"
import { endStarter } from "../processes/startProgram.ts"
import { endAllThreads } from "../worker.ts"

const POLL_MS = 20
const PATIENCE_MS = 1_000

/**
 * Ends this process. By itself Node.js would first wait for every thread, and so without end for a drive that does not
 * answer.
 */
export async function endProcess(code: number): Promise<void> {
  endStarter()
  const tooLate = setTimeout(() => process.kill(process.pid, "SIGKILL"), PATIENCE_MS)
  await endAllThreads()
  while (process.getActiveResourcesInfo().some((name) => name.startsWith("FSReq"))) await wait(POLL_MS)
  clearTimeout(tooLate)
  process.exit(code)
}
