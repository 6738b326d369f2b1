import { isRecord } from "../../../common/json.ts"
import {
  DEFAULT_ACCENT,
  defaultUi,
  FORMER_DEFAULT_ACCENT,
  type SavedLayout,
  type Settings,
  type UiState,
} from "../../../common/records/settings.ts"
import type { WorkspaceState } from "../workspaceState.ts"

/** What no window starts with, whatever the file says. */
const RESTING_FIELDS = [
  "commandPaletteOpen",
  "shortcutsOpen",
  "playbookCreatorOpen",
  "tiles",
  "activeTileId",
  "solo",
  "fullscreenTileId",
  "pendingConfirm",
  "assistantFullscreen",
] as const satisfies readonly (keyof UiState)[]

/** The settings and the interface of the last run. What the file lacks keeps its first value. */
export function restoredLayout(
  { settings, ui }: Pick<WorkspaceState, "settings" | "ui">,
  saved: Partial<SavedLayout>,
): Pick<WorkspaceState, "settings" | "ui"> {
  const resting = Object.fromEntries(RESTING_FIELDS.map((field) => [field, defaultUi[field]]))
  return {
    settings: isRecord(saved.settings) ? { ...settings, ...withMigratedAccent(saved.settings) } : settings,
    ui: isRecord(saved.ui) ? { ...ui, ...saved.ui, ...resting } : ui,
  }
}

function withMigratedAccent(saved: Partial<Settings>): Partial<Settings> {
  if (saved.accentMigrated) return saved
  const isOld = !saved.accent || saved.accent === FORMER_DEFAULT_ACCENT
  return { ...saved, accentMigrated: true, ...(isOld ? { accent: DEFAULT_ACCENT } : {}) }
}
