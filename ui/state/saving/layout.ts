import { SAVED_UI_FIELDS, type SavedLayout, type UiState } from "../../../common/records/settings.ts"
import { getBridge } from "../../bridge.ts"
import { savedCloudMarks } from "../cloud/cloudMarks.ts"
import type { WorkspaceState } from "../workspaceState.ts"

export type Layout = Pick<WorkspaceState, "settings" | "account" | "ui">

/** Writes settings, account and the saved interface fields. Whoever changed them does not wait for a failure. */
export async function writeLayout(state: Layout): Promise<void> {
  try {
    await getBridge()?.layout?.set?.(savedLayout(state))
  } catch {
    // The next change writes it whole again.
  }
}

function savedLayout({ settings, account, ui }: Layout): SavedLayout {
  return {
    settings,
    account: settings.keepSignedIn === false ? null : account,
    ...savedCloudMarks(),
    ui: savedUi(ui),
  }
}

function savedUi(ui: UiState): SavedLayout["ui"] {
  return Object.fromEntries(SAVED_UI_FIELDS.map((field) => [field, ui[field]])) as SavedLayout["ui"]
}
