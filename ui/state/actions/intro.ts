import type { TourStop } from "../../../common/records/workspace.ts"
import type { Slice } from "../slice.ts"

export interface IntroActions {
  beginIntro: () => void
  startIntroTour: (stops: readonly TourStop[], closing: string) => void
  setIntroTourIdx: (idx: number) => void
  endIntroTour: () => void
  endIntro: (welcomeSeen?: boolean) => void
  skipIntro: () => void
  dismissWelcome: (openAssistant?: boolean) => void
  dismissFirstRunConnect: () => void
}

const HINT_MS = 8_000

const introOver = { introTour: null, introStage: "flow", introClosing: "" } as const

export const introActions: Slice<IntroActions> = (set, get) => ({
  beginIntro: () =>
    set(({ introActive, introTour }) => (introActive && !introTour ? {} : { introActive: true, ...introOver })),
  startIntroTour: (stops, closing) => set({ introTour: { stops, idx: 0, closing } }),
  setIntroTourIdx: (idx) => set(({ introTour }) => (introTour ? { introTour: { ...introTour, idx } } : {})),
  endIntroTour: () =>
    set(({ introTour }) => ({ introTour: null, introStage: "signin", introClosing: introTour?.closing ?? "" })),

  endIntro(welcomeSeen) {
    set({ introActive: false, ...introOver })
    get().patchSettings({ introSeen: true, ...(welcomeSeen ? { welcomeSeen: true } : {}) })
  },

  /** Whoever gives up the welcome half-way has no account yet: the sign-in opens as a sign-up. */
  skipIntro() {
    get().endIntro()
    set({ introStage: "signin" })
  },

  dismissWelcome(openAssistant) {
    get().patchSettings({ welcomeSeen: true })
    if (openAssistant) get().toggleAssistant(true)
    const showHint = (assistantHint: boolean) => set(({ ui }) => ({ ui: { ...ui, assistantHint } }))
    showHint(true)
    setTimeout(showHint, HINT_MS, false)
  },

  dismissFirstRunConnect: () => get().patchSettings({ assistantsSetupSeen: true }),
})
