import type { ToolSchema } from "../../common/records/models.ts"
import { getBridge } from "../bridge.ts"
import { desktopSetupSchema } from "../engine/tools/desktopSetup.ts"
import { requestSignInSchema } from "../engine/tools/requestSignIn.ts"
import { quietly } from "../state/quietly.ts"
import { savedSignInNames } from "../tools/savedSignInNames.ts"
import { browserToolSchemas } from "./browserToolSchemas.ts"
import { hasBrowserBridge } from "./browserTools.ts"
import { hasDesktopBridge } from "./desktopTarget.ts"
import { buildDesktopToolSchemas } from "./desktopToolSchemas.ts"

/** The tools for browser and desktop, as far as this computer has them. */
export async function offeredComputerTools(): Promise<readonly ToolSchema[]> {
  const bridge = getBridge()
  const browser = hasBrowserBridge(bridge?.browser) ? browserToolSchemas : []
  if (!hasDesktopBridge(bridge?.desktop)) return browser
  const [names, setup] = await Promise.all([savedSignInNames(), quietly(bridge?.desktop?.vms?.setup?.())])
  return [...browser, ...buildDesktopToolSchemas(names, setup), requestSignInSchema, desktopSetupSchema]
}
