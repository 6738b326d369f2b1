import { type ChildProcess, spawn } from "node:child_process"

export interface ProgramResult {
  /** Null: the program could not be started, or a signal has ended it. */
  readonly code: number | null
  readonly output: string
}

/**
 * Runs a program of the system to its end, which is at the latest that of this process. Arguments are passed one by one,
 * never through a shell.
 */
export function runSystemProgram(
  program: string,
  args: readonly string[],
  env?: NodeJS.ProcessEnv,
  onStart?: (child: ChildProcess) => void,
): Promise<ProgramResult> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { env, stdio: ["ignore", "pipe", "ignore"], windowsHide: true })
    onStart?.(child)
    const kill = () => child.kill()
    process.once("exit", kill)
    const finish = (code: number | null) => {
      process.off("exit", kill)
      resolve({ code, output: Buffer.concat(pieces).toString() })
    }
    const pieces: Buffer[] = []
    child.stdout.on("data", (piece: Buffer) => pieces.push(piece))
    child.once("error", () => finish(null))
    child.once("close", finish)
  })
}
