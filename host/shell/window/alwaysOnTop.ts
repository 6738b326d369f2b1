import { runSystemProgram } from "../system/runSystemProgram.ts"

/** Keeps the window of a process above all others. False: this system offers no way. */
export async function setAlwaysOnTop(pid: number, on: boolean): Promise<boolean> {
  if (process.platform === "win32") return onWindows(pid, on)
  return process.platform === "linux" && Boolean(process.env.DISPLAY) && onX11(pid, on)
}

async function onX11(pid: number, on: boolean): Promise<boolean> {
  const { output } = await runSystemProgram("wmctrl", ["-lp"])
  const row = output.split("\n").find((line) => line.split(/\s+/)[2] === String(pid))
  const id = row?.split(" ")[0]
  if (!id) return false
  return (await runSystemProgram("wmctrl", ["-i", "-r", id, "-b", `${on ? "add" : "remove"},above`])).code === 0
}

/** Answers how to bring the window back to the front that is there now. */
export async function noteFrontWindow(): Promise<() => Promise<void>> {
  if (process.platform !== "linux" || !process.env.DISPLAY) return async () => {}
  const { output } = await runSystemProgram("xprop", ["-root", "_NET_ACTIVE_WINDOW"])
  const id = /0x[1-9a-f][\da-f]*/.exec(output)?.[0]
  return async () => {
    if (id) await runSystemProgram("wmctrl", ["-i", "-a", id])
  }
}

const SET_WINDOW_POSITION = `
$type = Add-Type -PassThru -Name Native -Namespace Pelmora -MemberDefinition '
[DllImport("user32.dll")] public static extern bool SetWindowPos(IntPtr w, IntPtr after, int x, int y, int cx, int cy, uint flags);'
$window = (Get-Process -Id $env:PMR_PID).MainWindowHandle
if ($window -eq 0 -or -not $type::SetWindowPos($window, [IntPtr][int]$env:PMR_AFTER, 0, 0, 0, 0, 0x13)) { exit 1 }`

async function onWindows(pid: number, on: boolean): Promise<boolean> {
  const env = { ...process.env, PMR_PID: String(pid), PMR_AFTER: on ? "-1" : "-2" }
  return (await runSystemProgram("powershell", ["-NoProfile", "-Command", SET_WINDOW_POSITION], env)).code === 0
}
