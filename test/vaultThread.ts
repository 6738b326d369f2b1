import { vaultTasks } from "../host/memory/vaultTasks.ts"
import type { VaultThread } from "../host/memory/vaultThread.ts"

type AnyTask = (...args: unknown[]) => unknown

/** The memory's tasks without a thread of their own. What goes in and out is copied all the same. */
export const vaultThreadHere: VaultThread = {
  async call(task, args) {
    const run = vaultTasks[task] as AnyTask
    return structuredClone(run(...structuredClone(args as unknown[]))) as never
  },
  end() {},
}
