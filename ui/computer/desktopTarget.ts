import type { HostBridge } from "../../common/bridge.ts"
import { type JsonRecord, textOf } from "../../common/json.ts"

type Desktop = HostBridge["desktop"]

export const hasDesktopBridge = (desktop: Desktop): boolean =>
  typeof desktop?.screenshot === "function" && typeof desktop.act === "function"

/** Whether a call is meant for one of the agent's own machines. */
export function isAgentDesktopTarget(args: JsonRecord): boolean {
  const place = textOf(args.where).trim()
  return place !== "" && place !== "screen"
}
