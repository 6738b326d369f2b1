import { existsSync } from "node:fs"
import { startProgram } from "../../processes/startProgram.ts"
import type { ScreenDriver } from "./driver.ts"
import { helperArgs, PYTHON } from "./helperProgram.ts"
import { createX11Driver } from "./x11Driver.ts"

/** The desktop that the user sits at. Where programs cannot use it, every use fails with the reason. */
export function createUserScreen(): ScreenDriver {
  return createX11Driver(async () => {
    const obstacle = whyNoScreen(process.platform, process.env)
    if (obstacle) throw new Error(obstacle)
    // Not among the processes that end with all they have started: a program that it opens is the user's.
    return startProgram(PYTHON, helperArgs("serve"), { detached: true })
  })
}

/** "" where programs can see and use the windows of this desktop. */
function whyNoScreen(platform: string, env: NodeJS.ProcessEnv): string {
  if (platform !== "linux") return "The user's screen can be used on Linux with X11 only."
  if (env.XDG_SESSION_TYPE === "wayland") return "The user's screen cannot be used under Wayland, only under X11."
  if (!env.DISPLAY) return "There is no screen on this computer: no X11 display is running."
  return existsSync(PYTHON) ? "" : "The desktop needs a program that is not installed: python3."
}
