import type { HostBridge } from "../../common/bridge.ts"
import { type JsonRecord, listOf, recordOf, textOf } from "../../common/json.ts"

type Desktop = HostBridge["desktop"]

export const hasDesktopBridge = (desktop: Desktop): boolean =>
  typeof desktop?.screenshot === "function" && typeof desktop.act === "function"

/** Whether a call is meant for one of the agent's own machines. */
export function isAgentDesktopTarget(args: JsonRecord): boolean {
  const place = textOf(args.where).trim()
  return place !== "" && place !== "screen"
}

/** The programs that a `desktop_act` would touch; none when the host cannot tell. */
export async function resolveTouchedApps(
  args: JsonRecord,
  desktop: Desktop,
  caller: string,
): Promise<readonly { readonly process: string }[]> {
  try {
    const answer = await desktop?.resolve?.({ actions: args.actions, window: args.window, caller })
    if (!answer?.ok) return []
    return listOf(answer.apps).flatMap((app) => {
      const process = textOf(recordOf(app).process)
      return process ? [{ process }] : []
    })
  } catch {
    return []
  }
}
