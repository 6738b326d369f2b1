import { shippedFile } from "../shippedFile.ts"
import { WorkerThread } from "../worker.ts"
import type { VaultTasks } from "./vaultTasks.ts"

/** Where the notes are read and written, away from the host's event loop: a vault may have thousands, or a slow drive. */
export type VaultThread = Pick<WorkerThread<VaultTasks>, "call" | "end">

export const startVaultThread = (): VaultThread => new WorkerThread(shippedFile("vaultWorker.js"), { stays: true })
