import { runProgram } from "../processes/runProgram.ts"

export interface UserShell {
  readonly program: string
  readonly args: string[]
}

export async function findShell(env: NodeJS.ProcessEnv, platform: string): Promise<UserShell> {
  if (platform !== "win32") return { program: env.SHELL || "/bin/bash", args: [] }
  return { program: (await findPowerShell7()) || "powershell.exe", args: ["-NoLogo", "-NoProfile"] }
}

async function findPowerShell7(): Promise<string> {
  const found = await runProgram("where", ["pwsh.exe"], { timeoutMs: 8_000 }).catch(() => null)
  return found?.code === 0 ? (found.output.split("\n")[0]?.trim() ?? "") : ""
}
