import type { ToolSchema } from "../../../common/records/models.ts"
import { getBridge } from "../../bridge.ts"

let known: readonly ToolSchema[] = []

/** The host's tools. The list is fixed while the host runs, so the first good answer is kept. */
export async function loadMainToolSchemas(): Promise<readonly ToolSchema[]> {
  if (!known.length)
    known =
      (await getBridge()
        ?.toolSchemas?.()
        .catch(() => [])) ?? []
  return known
}
