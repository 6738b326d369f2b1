import { shippedFile } from "../shippedFile.ts"
import { WorkerThread } from "../worker.ts"
import type { ConvertTasks } from "./convertWorker.ts"

export type TextThread = WorkerThread<ConvertTasks>

/** Where pages and documents become text, away from the host's event loop. */
export const textThread: TextThread = new WorkerThread(shippedFile("convertWorker.js"))
