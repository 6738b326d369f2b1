import { access, constants } from "node:fs/promises"
import { text } from "../../../common/tools/schema.ts"
import { realPlace } from "../../files/guards.ts"
import { shippedFile } from "../../shippedFile.ts"
import { WorkerThread } from "../../worker.ts"
import { type HostTool, hostTool } from "../tool.ts"
import type { SearchTasks } from "./searchWorker.ts"

type ListThread = Pick<WorkerThread<SearchTasks>, "call">

export function listDirWith(newThread: () => ListThread): HostTool {
  const idle: ListThread[] = []
  return hostTool({
    name: "list_dir",
    description: "List a folder.",
    parameters: { path: text("The working folder when left out.") },
    async run({ path = "" }, { folder }) {
      const confinedTo = folder.allowOutside ? undefined : await realPlace(folder.root)
      return folder.inFolder(path, async (place) => {
        await access(place, constants.R_OK) // a failure in the thread would name another path
        // No other listing waits for one on a slow drive.
        const thread = idle.pop() ?? newThread()
        try {
          return await thread.call("listFolder", [place, confinedTo])
        } finally {
          idle.push(thread)
        }
      })
    },
  })
}

export const listDir = listDirWith(() => new WorkerThread<SearchTasks>(shippedFile("searchWorker.js")))
