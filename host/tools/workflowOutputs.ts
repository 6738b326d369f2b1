import { constants } from "node:fs"
import { copyFile, rm, stat } from "node:fs/promises"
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
 * Writes what the steps of workflows give out, always under the name that the user knows. What stands there and was not
 * written by the same workflow is first kept beside it.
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
    /** `isByStep`: the step has changed the file itself, as it does with a diary. Then its output goes beside that. */
    write: (
      workflowId: string,
      root: string,
      given: string,
      content: string,
      isByStep: boolean,
    ): Promise<HostResult<{ path: string; kept?: string }>> =>
      attemptAsync(async () => {
        const folder = new WorkingFolder(root, true)
        const call = { folder, meta: agentOf(workflowId) }
        const all = read()
        // By what it holds: the folder may have had another name then.
        const isOutput = (held = "") => Object.values(all[workflowId] ?? {}).includes(held)
        const mayTake = async (path: string) => {
          const held = await contentAt(folder, path)
          if (held && isOutput(held)) noteContent(call, path, held)
          return mayReplace(call, path)
        }

        const usual = await pathOnDisk(root, given)
        const held = await contentAt(folder, usual)
        const isRecorded = Object.values(all).some((files) => files[folder.path(usual)])
        const isFree = (await mayTake(usual)) || (isGivenFile(given) && !isRecorded && (await isOlder(folder, usual)))
        const path = isFree || !isByStep ? usual : await nameBeside(usual, mayTake)
        const kept = isFree || isByStep ? undefined : await nameBeside(usual, (name) => copyTo(name, usual, folder))
        if (held && path === usual) noteContent(call, usual, held)
        const args = { path, content }
        const written = await dispatch({ name: "write_file", args, root, meta: call.meta, allowOutside: true })
        if (!written.ok) {
          if (kept) await rm(folder.path(kept))
          throw new Error(written.error || "write_file failed")
        }
        await keep(workflowId, root, [path])
        return { path, ...(kept && { kept }) }
      }),

    /** To be called when a run has ended: what its later steps have made of its files is its own work too. */
    keep,
  }
}

async function nameBeside(path: string, isFree: (name: string) => Promise<boolean>): Promise<string> {
  const taken = [path]
  for (;;) {
    const name = freeName(path, taken)
    if (await isFree(name)) return name
    taken.push(name)
  }
}

/** Answers whether the name was free. */
const copyTo = (name: string, path: string, folder: WorkingFolder): Promise<boolean> =>
  copyFile(folder.path(path), folder.path(name), constants.COPYFILE_EXCL).then(
    () => true,
    (error) => {
      if (error.code === "EEXIST") return false
      throw error
    },
  )

async function contentAt(folder: WorkingFolder, path: string): Promise<string | undefined> {
  await using file = await folder.openFile(path).catch(() => null)
  return file ? await contentOf(file) : undefined
}

/** Whether a file was last changed before this start: older versions kept no record of their runs. */
const isOlder = async (folder: WorkingFolder, path: string): Promise<boolean> =>
  (await stat(folder.path(path))).mtimeMs < performance.timeOrigin

/** To the guard of the files, all runs of a workflow are one agent. */
const agentOf = (workflowId: string): ToolMeta => ({ subAgentId: `workflow ${workflowId}` })
