import { constants } from "node:fs"
import { copyFile, rm } from "node:fs/promises"
import { attemptAsync } from "../../common/failure.ts"
import { freeName } from "../../common/freeName.ts"
import type { HostResult } from "../../common/records/account.ts"
import type { ToolMeta, ToolResult } from "../../common/records/tools.ts"
import { readJson, writeJson } from "../files/jsonFile.ts"
import { WorkingFolder } from "../files/workingFolder.ts"
import type { Host } from "../host.ts"
import { contentOf, noteContent } from "./knownFiles.ts"
import type { ToolCall } from "./router.ts"

/** By its keeper, a workflow or `STEPS`: what each file held when the last run ended that has written it. */
type Outputs = Readonly<Record<string, Readonly<Record<string, string>>>>

/** Keeps the files that only steps write, such as a diary. */
const STEPS = "steps"

interface OutputParts {
  readonly file: () => string
  readonly dispatch: (call: ToolCall) => Promise<ToolResult>
  /** The path that is meant by one that a model or a user has written. */
  readonly pathOnDisk: (root: string, path: string) => Promise<string>
}

/**
 * Writes what the steps of workflows give out. A report has its usual name, and what the user had there is kept beside it
 * once. A file that agents keep, another workflow's report or one that a step writes itself, stays, and the report has one
 * steady name beside it.
 */
export function createWorkflowOutputs({ file, dispatch, pathOnDisk }: OutputParts) {
  const read = () => readJson<Outputs>(file(), {})

  async function keep(keeper: string, root: string, paths: readonly string[]): Promise<void> {
    const folder = new WorkingFolder(root, true)
    const held: Record<string, string> = {}
    for (const path of paths) {
      const content = await contentAt(folder, path)
      if (content) held[folder.path(path)] = content
    }
    const isLeft = ([place]: readonly [string, string]) => !(place in held)
    const left = Object.entries(read()).map(([id, files]) => [
      id,
      Object.fromEntries(Object.entries(files).filter(isLeft)),
    ])
    const all: Outputs = Object.fromEntries(left)
    writeJson(file(), { ...all, [keeper]: { ...all[keeper], ...held } })
  }

  return {
    /** `isByStep`: a step of this run has changed the file itself. */
    write: (
      workflowId: string,
      root: string,
      given: string,
      content: string,
      isByStep: boolean,
    ): Promise<HostResult<{ path: string; kept?: string }>> =>
      attemptAsync(async () => {
        const folder = new WorkingFolder(root, true)
        const usual = await pathOnDisk(root, given)
        const changed = isByStep && (await contentAt(folder, usual))
        // It may be a report that a step has saved for once, or that another run has written meanwhile.
        if (changed && (keeperOf(read(), folder.path(usual), changed) ?? STEPS) === STEPS)
          await keep(STEPS, root, [usual])
        const all = read()
        const path = await firstName(usual, async (name) => {
          if (changed && name === usual) return false
          const held = await contentAt(folder, name)
          const keeper = held && keeperOf(all, folder.path(name), held)
          return keeper ? keeper === workflowId : !held || name === usual
        })
        const held = await contentAt(folder, path)
        const isOwn = !held || Object.values(all[workflowId] ?? {}).includes(held)
        const kept = isOwn ? undefined : await firstName(path, (name) => copyTo(name, path, folder))
        const meta = agentOf(workflowId)
        if (held) noteContent({ folder, meta }, path, held)
        const args = { path, content }
        const written = await dispatch({ name: "write_file", args, root, meta, allowOutside: true })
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

type DataFolder = Pick<Host, "dataFile">

/** What a deleted workflow has written is no report of another one any more. */
export function forgetOutputs(host: DataFolder, workflowId: string): void {
  const { [workflowId]: _forgotten, ...left } = readJson<Outputs>(outputsFile(host), {})
  writeJson(outputsFile(host), left)
}

export const outputsFile = (host: DataFolder): string => host.dataFile("workflowOutputs.json")

/** By what it holds too: its folder may have had another name then. */
function keeperOf(all: Outputs, place: string, held: string): string | undefined {
  const keepers = Object.keys(all)
  return keepers.find((id) => all[id]![place]) ?? keepers.find((id) => Object.values(all[id]!).includes(held))
}

async function firstName(path: string, isFree: (name: string) => Promise<boolean>): Promise<string> {
  const taken: string[] = []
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

/** Nothing for a file that is missing or empty. */
async function contentAt(folder: WorkingFolder, path: string): Promise<string | undefined> {
  await using file = await folder.openFile(path).catch(() => null)
  return file && (await file.stat()).size > 0 ? await contentOf(file) : undefined
}

/** To the guard of the files, all runs of a workflow are one agent. */
const agentOf = (workflowId: string): ToolMeta => ({ subAgentId: `workflow ${workflowId}` })
