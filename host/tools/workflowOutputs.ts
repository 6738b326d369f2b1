import { attemptAsync } from "../../common/failure.ts"
import { freeName } from "../../common/freeName.ts"
import type { HostResult } from "../../common/records/account.ts"
import type { ToolMeta, ToolResult } from "../../common/records/tools.ts"
import { isGivenFile } from "../../common/workflows.ts"
import { readJson, writeJson } from "../files/jsonFile.ts"
import { WorkingFolder } from "../files/workingFolder.ts"
import { contentOf, mayReplace, noteContent } from "./knownFiles.ts"
import type { ToolCall } from "./router.ts"

/** By workflow: what the files held that its runs have written, when the last of these runs ended. */
type Outputs = Readonly<Record<string, Readonly<Record<string, string>>>>

interface OutputParts {
  readonly file: () => string
  readonly dispatch: (call: ToolCall) => Promise<ToolResult>
  /** The path that is meant by one that a model or a user has written. */
  readonly pathOnDisk: (root: string, path: string) => Promise<string>
}

/**
 * Writes what the steps of workflows give out. It takes the place of what the last run has written, and of nothing else:
 * where a file holds anything else, the output goes beside it.
 */
export function createWorkflowOutputs({ file, dispatch, pathOnDisk }: OutputParts) {
  const read = () => readJson<Outputs>(file(), {})

  async function keep(workflowId: string, root: string, paths: readonly string[]): Promise<void> {
    const folder = new WorkingFolder(root, true)
    const held: Record<string, string> = {}
    for (const path of paths) {
      await using written = await folder.openFile(path).catch(() => null)
      if (written) held[folder.path(path)] = await contentOf(written)
    }
    const all = read()
    writeJson(file(), { ...all, [workflowId]: { ...all[workflowId], ...held } })
  }

  return {
    write: (workflowId: string, root: string, path: string, content: string): Promise<HostResult<{ path: string }>> =>
      attemptAsync(async () => {
        const call = { folder: new WorkingFolder(root, true), meta: agentOf(workflowId) }
        const all = read()
        const held = all[workflowId] ?? {}
        const isRecorded = (place: string) => Object.values(all).some((files) => files[place])
        const taken: string[] = []
        for (;;) {
          const name = freeName(path, taken)
          taken.push(name)
          const free = await pathOnDisk(root, name)
          const place = call.folder.path(free)
          const own =
            held[place] ?? (isGivenFile(name) && !isRecorded(place) && (await olderContent(call.folder, free)))
          if (own) noteContent(call, free, own)
          if (await mayReplace(call, free)) {
            const written = await dispatch({
              name: "write_file",
              args: { path: free, content },
              root,
              meta: call.meta,
              allowOutside: true,
            })
            if (!written.ok) throw new Error(written.error || "write_file failed")
            await keep(workflowId, root, [free])
            return { path: free }
          }
        }
      }),

    /** To be called when a run has ended: what its later steps have made of its files is its own work too. */
    keep,
  }
}

/** What a file holds that was last changed before this start: older versions kept no record of their runs. */
async function olderContent(folder: WorkingFolder, path: string): Promise<string | undefined> {
  await using file = await folder.openFile(path).catch(() => null)
  return file && (await file.stat()).mtimeMs < performance.timeOrigin ? await contentOf(file) : undefined
}

/** To the guard of the files, all runs of a workflow are one agent. */
const agentOf = (workflowId: string): ToolMeta => ({ subAgentId: `workflow ${workflowId}` })
