import { asText, type JsonRecord, recordOf } from "../../common/json.ts"
import { createStops } from "../bridge/stops.ts"
import type { SecretsVault } from "../credentials/signIns/secretsVault.ts"
import type { Host } from "../host.ts"
import { openExternal } from "../window/openExternal.ts"
import { answering } from "./answering.ts"
import type { AgentDesktop } from "./machines/agentDesktop.ts"
import type { AgentVMs } from "./machines/agentVMs.ts"
import { registerMachines } from "./machines/machinesIpc.ts"
import type { Desktop } from "./screen/desktop.ts"
import type { ScreenDriver } from "./screen/driver.ts"
import type { Indicator } from "./screen/indicator.ts"

interface DesktopParts {
  readonly screen: ScreenDriver
  readonly indicator: Indicator
  readonly agentDesktop: AgentDesktop
  readonly agentVMs: AgentVMs
  readonly secrets: () => SecretsVault
}

type Operations = typeof import("./screen/operations.ts")
type Operation = (desktop: Desktop, options: JsonRecord, stop: AbortSignal) => Promise<object>

/**
 * Beside what the model has written, the page names the `caller`, whose marks are meant, and for steps the `apps` that
 * its user has allowed.
 */
export function registerDesktopIpc(host: Host, parts: DesktopParts): void {
  const { screen, indicator, agentDesktop, agentVMs, secrets } = parts
  const desktops = new WeakMap<ScreenDriver, Desktop>()
  const stops = createStops()
  const open = (path: string) => (/^https?:/i.test(path) ? openExternal(host, path) : host.shell.system.path(path))

  const onDesktop = (choose: (operations: Operations) => Operation) => async (given: unknown) => {
    const options = recordOf(given)
    const run = async (stop: AbortSignal) => {
      const machine = machineOf(options)
      const operations = await import("./screen/operations.ts")
      const driver = machine ? await agentVMs.driverOf(machine) : screen
      const user = machine ? undefined : { indicator, open }
      const desktop = desktops.get(driver) ?? new operations.Desktop(driver, secrets(), user)
      desktops.set(driver, desktop)
      return choose(operations)(desktop, options, stop)
    }
    return secrets().redact(await answering(() => stops.during(asText(options.caller), run))())
  }

  const operations = {
    "desktop.act": ({ runSteps }) => runSteps,
    "desktop.elements": ({ readControls }) => readControls,
    "desktop.resolve": ({ resolveSteps }) => resolveSteps,
    "desktop.screen": () => (desktop) => desktop.driver.layout(),
    "desktop.screenshot": ({ takePicture }) => takePicture,
    "desktop.windows": ({ listWindows }) => listWindows,
  } satisfies Record<string, (operations: Operations) => Operation>
  for (const name of Object.keys(operations) as (keyof typeof operations)[])
    host.handle(name, onDesktop(operations[name]))
  host.listen("desktop.stop", stops.stop)

  host.handle(
    "desktop.listen",
    answering(async (given) => {
      if (machineOf(recordOf(given))) throw new Error("A machine has no sound; only the user's computer can be heard.")
      const { listen } = await import("./listen.ts")
      return listen(recordOf(given).seconds)
    }),
  )
  registerMachines(host, agentVMs, agentDesktop)
}

/** "" for the user's own screen. */
function machineOf({ where }: JsonRecord): string {
  const place = asText(where).trim()
  return place === "screen" ? "" : place
}
