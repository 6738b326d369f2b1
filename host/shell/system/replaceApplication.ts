import os from "node:os"
import { startProgram } from "../../processes/startProgram.ts"

// Both wait for this process to end, then exchange the folders. When the new one cannot take its place, the old one
// comes back. What follows starts the application again.
const ON_UNIX = `
while kill -0 "$1" 2>/dev/null; do sleep 0.1; done
rm -rf "$2.old"
if mv "$2" "$2.old"; then mv "$3" "$2" || mv "$2.old" "$2"; fi
if [ -d "$2" ]; then rm -rf "$2.old"; fi
shift 3
if [ $# -gt 0 ]; then exec "$@"; fi`
const ON_WINDOWS = `
Wait-Process -Id $env:PMR_PID -ErrorAction SilentlyContinue
$app = $env:PMR_APP
Remove-Item -Recurse -Force "$app.old" -ErrorAction SilentlyContinue
Move-Item $app "$app.old"
if (-not (Test-Path $app)) { Move-Item $env:PMR_NEW $app }
if (Test-Path $app) { Remove-Item -Recurse -Force "$app.old" } else { Move-Item "$app.old" $app }
$command = $env:PMR_START | ConvertFrom-Json
if ($command) { Start-Process -FilePath $command[0] -ArgumentList $command[1] }`

export interface Replacement {
  /** The process that still runs the old version. */
  readonly pid: number
  readonly folder: string
  readonly newFolder: string
  /** Starts the new version, when it is to start at once. */
  readonly command: readonly [program: string, ...args: string[]] | null
}

/** Puts a new version in the place of the running one, as soon as that has ended. */
export async function replaceApplication({ pid, folder, newFolder, command }: Replacement): Promise<void> {
  const common = { detached: true, stdio: "ignore", cwd: os.homedir(), windowsHide: true } as const
  if (process.platform === "win32") {
    const start = command && [
      command[0],
      command
        .slice(1)
        .map((arg) => `"${arg}"`)
        .join(" "),
    ]
    const env = { PMR_PID: String(pid), PMR_APP: folder, PMR_NEW: newFolder, PMR_START: JSON.stringify(start) }
    const args = ["-NoProfile", "-Command", ON_WINDOWS]
    ;(await startProgram("powershell", args, { ...common, env: { ...process.env, ...env } })).unref()
    return
  }
  const args = ["-c", ON_UNIX, "sh", String(pid), folder, newFolder, ...(command ?? [])]
  ;(await startProgram("sh", args, common)).unref()
}
