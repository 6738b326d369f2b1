import { findProgram } from "../processes/findProgram.ts"

export interface UserShell {
  readonly program: string
  readonly args: string[]
}

export async function resolveShell(env: NodeJS.ProcessEnv, platform: string): Promise<UserShell> {
  if (platform !== "win32") return { program: env.SHELL || "/bin/bash", args: [] }
  // The newer PowerShell, where the user has installed it.
  const program = await findProgram("pwsh", (env.PATH ?? env.Path ?? "").split(";").filter(Boolean), platform)
  return { program: program ?? "powershell.exe", args: ["-NoLogo", "-NoProfile"] }
}
