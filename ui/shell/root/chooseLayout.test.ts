import { assert, test } from "vitest"
import { defaultSettings, defaultUi, type UiState } from "../../../common/records/settings.ts"
import { chooseLayout, type Layout } from "./chooseLayout.ts"

const companion = { companion: true, companionChatId: "chat" }

interface Case {
  readonly status: "unknown" | "signedIn" | "signedOut"
  readonly introSeen?: boolean
  readonly introActive?: boolean
  readonly onTour?: boolean
  readonly hasBridge?: boolean
  readonly isMobile?: boolean
  readonly ui?: Partial<UiState>
}

const cases: readonly [string, Case, Layout][] = [
  ["it waits until the start has settled, even with a companion chat", { status: "unknown", ui: companion }, "loading"],
  ["a newcomer is welcomed", { status: "signedOut" }, "intro"],
  ["who has seen the welcome signs in", { status: "signedOut", introSeen: true }, "signin"],
  ["the welcome goes on after signing in", { status: "signedIn", introActive: true }, "intro"],
  ["the tour shows the real interface", { status: "signedOut", introActive: true, onTour: true }, "desktop"],
  ["without a host there is nobody to sign in with", { status: "unknown", hasBridge: false }, "desktop"],
  ["a narrow companion window is no phone", { status: "signedIn", isMobile: true, ui: companion }, "companion"],
  ["a companion without a chat does not count", { status: "signedIn", ui: { companion: true } }, "desktop"],
  ["a small window gets the phone layout", { status: "signedIn", isMobile: true }, "phone"],
]

for (const [name, given, expected] of cases) {
  test(name, () => {
    const state = {
      introTour: given.onTour ? { stops: [], idx: 0, closing: "" } : null,
      introActive: given.introActive ?? false,
      auth: { status: given.status, error: null, busy: false },
      settings: { ...defaultSettings, introSeen: given.introSeen ?? false },
      ui: { ...defaultUi, ...given.ui },
    }
    const page = { hasBridge: given.hasBridge ?? true, isMobile: given.isMobile ?? false }
    assert.equal(chooseLayout(state, page), expected)
  })
}
