import type { Chat } from "../../../common/records/chat.ts"
import { DEFAULT_ACCENT, FORMER_DEFAULT_ACCENT } from "../../../common/records/settings.ts"
import { orgDisabledTabs } from "../../models/orgPolicy.ts"
import { type AppStore, useAppStore } from "../../state/store.ts"
import { awaitedBy } from "../../state/waitingSteps.ts"

/** What follows from the state of the workspace without anybody asking for it. Answers how to end it. */
export function followWorkspace(): () => void {
  const rules = [
    whenever((s) => [s.account, s.nav], leaveDisabledTab),
    whenever((s) => [s.auth.status, s.introActive, s.settings.introSeen], rememberIntro),
    whenever((s) => [s.account?.orgConfig?.branding?.accent], takeOrgAccent),
    whenever((s) => [s.ui.companion, s.streaming[s.ui.companionChatId ?? ""]], endCompanion),
    whenever((s) => [s.ui.companionDeclined, s.streaming], forgetDeclinedCompanion),
  ]
  const follow = (state: AppStore) => {
    for (const rule of rules) rule(state)
  }
  follow(useAppStore.getState())
  return useAppStore.subscribe(follow)
}

/** Acts at first, and again each time that one of the values read has changed. */
function whenever(read: (state: AppStore) => readonly unknown[], act: (state: AppStore) => void) {
  let last: readonly unknown[] | undefined
  return (state: AppStore) => {
    const values = read(state)
    if (last && values.every((value, i) => Object.is(value, last?.[i]))) return
    last = values
    act(state)
  }
}

function leaveDisabledTab({ account, nav, setNav }: AppStore): void {
  if (orgDisabledTabs(account).has(nav)) setNav("sessions")
}

/** Who is signed in needs no welcome after signing out. */
function rememberIntro({ auth, introActive, settings, patchSettings }: AppStore): void {
  if (auth.status === "signedIn" && !introActive && !settings.introSeen) patchSettings({ introSeen: true })
}

/** The team's colour holds until the user picks one. */
function takeOrgAccent({ account, settings, patchSettings }: AppStore): void {
  const orgAccent = account?.orgConfig?.branding?.accent
  if (!orgAccent || settings.accentUserSet) return
  const notPicked = [DEFAULT_ACCENT, FORMER_DEFAULT_ACCENT, orgAccent]
  if (settings.orgAccentSeeded?.length && !notPicked.includes(settings.accent)) patchSettings({ accentUserSet: true })
  else if (settings.accent !== orgAccent) patchSettings({ accent: orgAccent })
}

/** The window takes its usual shape again when the agent has finished with the desktop. */
function endCompanion({ ui, chats, streaming, setCompanion }: AppStore): void {
  const chatId = ui.companionChatId ?? ""
  if (ui.companion && !streaming[chatId] && !asksForSignIn(chats[chatId])) void setCompanion(false)
}

/** The card ends the turn, and stays in sight beside the window that it is about. */
function asksForSignIn(chat: Chat | undefined): boolean {
  const segments = chat?.messages.at(-1)?.segments ?? []
  return segments.some((segment) => segment.kind === "signin" && awaitedBy(segment) !== undefined)
}

function forgetDeclinedCompanion({ ui, streaming, patchUI }: AppStore): void {
  if (ui.companionDeclined && !Object.values(streaming).some(Boolean)) patchUI({ companionDeclined: false })
}
