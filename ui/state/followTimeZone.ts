import { callServer, hasServerApi } from "../account/callServer.ts"
import { automationTimeZone } from "../account/timeZones.ts"
import { quietly } from "./quietly.ts"
import type { AppStore } from "./store.ts"
import { listAutomations } from "./workflowSchedules.ts"

const BY_THE_CLOCK: readonly unknown[] = ["daily", "weekly", "monthly"]

let followed = ""

/**
 * An automation that is to run at nine does so by the clocks of the time zone in the settings, or of this computer, also
 * when that has changed since it was saved. Called whenever it may have.
 */
export async function followTimeZone({ account, settings, refreshWorkflowSchedules }: AppStore): Promise<void> {
  if (!hasServerApi() || !account) return
  const timezone = automationTimeZone(settings)
  const wanted = `${account.id} ${timezone}`
  if (wanted === followed) return
  followed = wanted
  const isMoved = await quietly(moveSchedules(timezone))
  if (isMoved) await refreshWorkflowSchedules()
  // The server could not be asked.
  else if (isMoved === undefined && followed === wanted) followed = ""
}

/** Answers whether there were any. */
async function moveSchedules(timezone: string): Promise<boolean> {
  const elsewhere = (await listAutomations()).filter(
    (one) => one.trigger_kind === "schedule" && BY_THE_CLOCK.includes(one.schedule_type) && one.timezone !== timezone,
  )
  await Promise.all(elsewhere.map(({ id }) => callServer("updateRoutine", id, { timezone })))
  return elsewhere.length > 0
}
