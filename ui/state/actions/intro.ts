import type { TourStop } from "../../../common/records/workspace.ts"
import type { Slice } from "../slice.ts"

export interface IntroActions {
  beginIntro: () => void
  startIntroTour: (stops: readonly TourStop[], closing: string) => void
  setIntroTourIdx: (idx: number) => void
  endIntroTour: () => void
  endIntro: (welcomeSeen?: boolean) => void
  dismissWelcome: (openAssistant?: boolean) => void
  dismissFirstRunConnect: () => void
}

export const introActions: Slice<IntroActions> = () => ({}) as IntroActions
