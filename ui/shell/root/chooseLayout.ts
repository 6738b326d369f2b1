import type { AppStore } from "../../state/store.ts"

export type Layout = "loading" | "signin" | "intro" | "companion" | "phone" | "desktop"

type Deciding = Pick<AppStore, "introTour" | "introActive" | "auth" | "settings" | "ui">

export function chooseLayout(state: Deciding, page: { hasBridge: boolean; isMobile: boolean }): Layout {
  const { introTour, introActive, auth, settings, ui } = state
  if (!introTour) {
    if (introActive) return "intro"
    if (page.hasBridge && auth.status === "unknown") return "loading"
    if (page.hasBridge && auth.status === "signedOut") return settings.introSeen ? "signin" : "intro"
  }
  if (ui.companion && ui.companionChatId) return "companion"
  return page.isMobile ? "phone" : "desktop"
}
