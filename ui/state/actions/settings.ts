import type { Settings, UiState } from "../../../common/records/settings.ts"
import { writeLayout } from "../saving/layout.ts"
import type { Slice } from "../slice.ts"

export interface SettingsActions {
  patchSettings: (changes: Partial<Settings>) => void
  patchUI: (changes: Partial<UiState>) => void
  /** Writes settings, account and the saved interface fields. Never fails. */
  saveLayout: () => Promise<void>
}

export const settingsActions: Slice<SettingsActions> = (set, get) => ({
  patchSettings(changes) {
    set(({ settings }) => ({ settings: { ...settings, ...changes } }))
    void get().saveLayout()
  },

  patchUI(changes) {
    set(({ ui }) => ({ ui: { ...ui, ...changes } }))
    void get().saveLayout()
  },

  saveLayout: () => writeLayout(get()),
})
