import { getBridge } from "../bridge.ts"

/**
 * Lets no further step begin of the calls that a chat or a sub-agent has running in the browser and on the desktop, and
 * ends the commands that it waits for.
 */
export function stopSteps(caller: string): void {
  const { browser, desktop, stopTools } = getBridge() ?? {}
  browser?.stop?.(caller)
  desktop?.stop?.(caller)
  stopTools?.(caller)
}
