import { getBridge } from "../../bridge.ts"
import { quietly } from "../../state/quietly.ts"
import { setReadableFolders } from "../../tools/permissions.ts"
import type { CapabilityIndex } from "./workspaceSections.ts"

let loaded: CapabilityIndex | undefined

/** The catalogue of what the application can do. Kept once there is one, else asked for again by the next turn. */
export async function loadCapabilityIndex(): Promise<CapabilityIndex | undefined> {
  if (loaded) return loaded
  const answer = await quietly(getBridge()?.capabilities?.())
  if (!answer?.index?.trim()) return undefined
  loaded = { index: answer.index, dir: answer.dir }
  // The catalogue sends the model there, so reading it must not ask the user each time.
  setReadableFolders([answer.dir])
  return loaded
}
