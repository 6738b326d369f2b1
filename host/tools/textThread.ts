import { shippedFile } from "../shippedFile.ts"
import { WorkerThread } from "../worker.ts"
import type { TextTasks } from "./textWorker.ts"

export type TextThread = WorkerThread<TextTasks>

const newThread = (): TextThread => new WorkerThread(shippedFile("textWorker.js"))

/** Where pages and documents become text, away from the host's event loop. */
export const textThread = newThread()

/** Scripts are checked while a turn waits for it, so they do not stand behind long conversions. */
export const checkThread = newThread()
