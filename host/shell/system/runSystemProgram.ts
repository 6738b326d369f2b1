import { type Program, type ProgramOptions, startProgram } from "../../processes/startProgram.ts"

export interface ProgramResult {
  /** Null: the program could not be started, or a signal has ended it. */
  readonly code: number | null
  readonly output: string
}

/**
 * Runs a program of the system to its end, which is at the latest that of this process. Arguments are passed one by one,
 * never through a shell.
 */
export async function runSystemProgram(
  program: string,
  args: readonly string[],
  env?: NodeJS.ProcessEnv,
  onStart?: (child: Program) => void,
): Promise<ProgramResult> {
  const options: ProgramOptions = { env, stdio: ["ignore", "pipe", "ignore"], windowsHide: true }
  const child = await startProgram(program, args, options).catch(() => null)
  if (!child) return { code: null, output: "" }
  onStart?.(child)
  const kill = () => child.kill()
  process.once("exit", kill)
  const pieces: Buffer[] = []
  child.stdout?.on("data", (piece: Buffer) => pieces.push(piece))
  const code = await new Promise<number | null>((resolve) => child.once("close", resolve))
  process.off("exit", kill)
  return { code, output: Buffer.concat(pieces).toString() }
}
