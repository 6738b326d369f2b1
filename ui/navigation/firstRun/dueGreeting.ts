import { getBridge } from "../../bridge.ts"
import { cliEnginesAvailable, enabledCliEngines } from "../../models/engines.ts"
import type { AppStore } from "../../state/store.ts"

type Greeted = Pick<AppStore, "account" | "auth" | "cliSetup" | "settings">

/** The greetings of the first minutes, of which one is shown at a time. Null once all are seen. */
export function dueGreeting(state: Greeted): "team" | "welcome" | "connect" | null {
  const { account, auth, settings } = state
  const org = account?.orgConfig
  if (org?.onboarding && !settings.seenTeamWelcome?.includes(org.orgId)) return "team"
  if (auth.status !== "signedIn" || getBridge()?.isDesktop !== true) return null
  if (!settings.welcomeSeen) return "welcome"
  return !settings.assistantsSetupSeen && canConnectEngine(state) ? "connect" : null
}

/** Whether a command-line engine is there that the user has not signed in to. */
function canConnectEngine({ account, cliSetup }: Greeted): boolean {
  if (!cliEnginesAvailable(account)) return false
  return enabledCliEngines.some((id) => {
    const setup = cliSetup[id]
    return setup?.loaded && setup.supported && !setup.signedIn
  })
}
