import { recordOf } from "../../../common/json.ts"
import type { CliAvailability, CliSetupStatus } from "../../../common/records/terminals.ts"
import { readJson, writeJson } from "../../files/jsonFile.ts"
import type { Host } from "../../host.ts"
import { runProgram } from "../../processes/runProgram.ts"
import { findTool } from "../findTool.ts"
import { stripAnsi } from "../stripAnsi.ts"
import { credsPresent } from "./credentialTime.ts"
import { binName, planOf, unsupportedReason } from "./toolPlans.ts"

const PROBE_LIMIT_MS = 15_000

/** Whether a tool can be set up here, and how far it is. Never rejects. */
export async function checkCli(host: Host, tool: string): Promise<CliSetupStatus> {
  const plan = planOf(tool)
  const absent = { engine: tool, supported: false, installed: false, signedIn: false } as const
  if (!plan) return absent
  const { platform } = host.shell.life
  const sunset = plan.sunset ?? null
  const reason = unsupportedReason(plan, platform)
  if (reason) return { ...absent, reason, sunset }

  const { installed, version, binPath } = await probeVersion(host, tool)
  const signedIn =
    installed && (await credsPresent(tool, { home: host.shell.paths.home(), platform, env: process.env }))
  return { engine: tool, supported: true, installed, ...(version && { version }), signedIn, binPath, sunset }
}

interface Probe {
  readonly installed: boolean
  readonly version: string
  readonly binPath: string | null
}

/** Asks the tool for its version. Where it was found is remembered, so that all later runs search that folder too. */
export async function probeVersion(host: Host, tool: string): Promise<Probe> {
  const found = await askVersion(host, tool)
  if (!found.ok) return { installed: false, version: "", binPath: null }
  const file = host.dataFile("cli-paths.json")
  const remembered = recordOf(readJson<unknown>(file, null))
  if (remembered[tool] !== found.program) writeJson(file, { ...remembered, [tool]: found.program })
  return { installed: true, version: found.version, binPath: found.program }
}

export async function checkEngine(host: Host, engine: string): Promise<CliAvailability> {
  const { program: _program, ...answer } = await askVersion(host, engine)
  return answer
}

async function askVersion(host: Host, tool: string): Promise<CliAvailability & { readonly program: string }> {
  const found = await findTool(host, tool)
  const binary = binName(tool)
  const failed = (error: string) => ({ ok: false, error, program: "" }) as const
  if (!found) return failed(`${binary} is not installed.`)
  const { program, env } = found
  try {
    const { code, output, isTimedOut } = await runProgram(program, ["--version"], { env, timeoutMs: PROBE_LIMIT_MS })
    if (isTimedOut) return failed(`${binary} --version timed out`)
    if (code !== 0) return failed(`${binary} --version exited ${tool === "claude" ? "with code " : ""}${code}`)
    return { ok: true, version: stripAnsi(output).trim(), program }
  } catch (error) {
    return failed(String(error))
  }
}
