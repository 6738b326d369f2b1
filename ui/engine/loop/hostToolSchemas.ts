import { SAVE_PROACTIVELY, SAVE_WHEN_ASKED } from "../../../common/notes/whenToSave.ts"
import type { ToolSchema } from "../../../common/records/models.ts"
import { getBridge } from "../../bridge.ts"
import { useAppStore } from "../../state/store.ts"

let known: readonly ToolSchema[] = []

/** The host's tools, as the user's settings have them. The host's list is fixed while it runs: the first good one is kept. */
export async function loadMainToolSchemas(): Promise<readonly ToolSchema[]> {
  if (!known.length)
    known =
      (await getBridge()
        ?.toolSchemas?.()
        .catch(() => [])) ?? []
  return useAppStore.getState().settings.memoryAutoCapture ? known : known.map(savingWhenAsked)
}

function savingWhenAsked(schema: ToolSchema): ToolSchema {
  const { description } = schema.function
  if (!description.includes(SAVE_PROACTIVELY)) return schema
  const told = description.replace(SAVE_PROACTIVELY, `${SAVE_WHEN_ASKED} Worth keeping are:`)
  return { ...schema, function: { ...schema.function, description: told } }
}
