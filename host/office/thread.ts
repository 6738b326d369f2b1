/**
 * Word files, workbooks and presentations: reading, editing and writing them. The work is done in a thread of its own:
 * `officeThread.call(…)` runs what officeTasks.ts offers. Word files are edited in place (word/paragraphs.ts tells how);
 * workbooks and presentations are only written anew.
 */
import { shippedFile } from "../shippedFile.ts"
import { WorkerThread } from "../worker.ts"
import type { OfficeTasks } from "./officeTasks.ts"

export type OfficeThread = WorkerThread<OfficeTasks>

export const officeThread: OfficeThread = new WorkerThread(shippedFile("officeWorker.js"))
