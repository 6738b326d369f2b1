import { isRecord } from "../../common/json.ts"
import { mustAnswer } from "../files/answering.ts"
import { shippedFile } from "../shippedFile.ts"
import { type CallLimit, WorkerThread } from "../worker.ts"
import type { VaultPlace } from "./notes/vaultFolder.ts"
import type { VaultTasks } from "./vaultTasks.ts"

/** Where the notes are read and written, away from the host's event loop: a vault may have thousands, or a slow drive. */
export type VaultThread = Pick<WorkerThread<VaultTasks>, "call" | "end">

export function startVaultThread(): VaultThread {
  const thread = new WorkerThread<VaultTasks>(shippedFile("vaultWorker.js"), { stays: true })
  let previous: Promise<unknown> = Promise.resolve()
  /** One vault on a drive that does not answer would hold up the notes of all the others. Calls keep their order. */
  async function call(task: keyof VaultTasks, args: readonly unknown[], limit?: CallLimit): Promise<unknown> {
    const reachable = Promise.all(args.map(whatAnswers))
    const turn = Promise.allSettled([previous, reachable])
    previous = turn
    await turn
    // The same arguments, but for the vaults that are away.
    return thread.call(task, (await reachable) as Parameters<VaultTasks[typeof task]>, limit)
  }
  return { call: call as VaultThread["call"], end: (reason) => thread.end(reason) }
}

/** Leaves vaults out of a list whose drives do not answer, and rejects when the only one is such a vault. */
async function whatAnswers(argument: unknown): Promise<unknown> {
  if (isPlace(argument)) await mustAnswer(argument.path)
  if (!Array.isArray(argument) || !argument.some(isPlace)) return argument
  const found = await Promise.allSettled(argument.map(whatAnswers))
  return found.flatMap((one) => (one.status === "fulfilled" ? [one.value] : []))
}

const isPlace = (value: unknown): value is VaultPlace => isRecord(value) && "isOwn" in value && "path" in value
