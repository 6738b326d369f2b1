import type { Settings, UiState } from "../../../common/records/settings.ts"
import type { Slice } from "../slice.ts"

export interface SettingsActions {
  patchSettings: (changes: Partial<Settings>) => void
  patchUI: (changes: Partial<UiState>) => void
  /** Writes settings, account and the saved interface fields. Never fails. */
  saveLayout: () => Promise<void>
}

export const settingsActions: Slice<SettingsActions> = () => ({}) as SettingsActions
