import { delimiter, join } from "node:path"
import type { Host } from "../host.ts"
import { augmentedEnv } from "../processes/engineEnvironment.ts"
import { findProgram } from "../processes/findProgram.ts"
import { toolSearchPath } from "../processes/programFolders.ts"
import { binName } from "./setup/toolPlans.ts"

export interface FoundTool {
  readonly program: string
  /** For its process. */
  readonly env: NodeJS.ProcessEnv
}

/** A command-line tool of the user's, or null when it is not installed. */
export async function findTool(host: Host, tool: string): Promise<FoundTool | null> {
  const { launch, shell } = host
  // A test run must not start the agents of the computer that it runs on, only those of its own home folder.
  const folders = launch.harness
    ? [join(shell.paths.home(), ".local/bin")]
    : (await toolSearchPath(host)).split(delimiter).filter(Boolean)
  const program = await findProgram(binName(tool), folders, shell.life.platform)
  return program ? { program, env: await augmentedEnv(host, tool) } : null
}
