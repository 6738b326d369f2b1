import { isRecord, textOf } from "../../../common/json.ts"
import type { SavedLayout } from "../../../common/records/settings.ts"

// How far the account's cloud documents were pulled onto this computer. Each account has a mark of its own: with the
// one of another, changes would be missed, and without any, old texts would come back over newer ones.

let marks: Readonly<Record<string, string>> = {}
/** Of the last pull. Files of older versions hold this one alone. */
let latest = ""

export function restoreCloudMarks(layout: Pick<Partial<SavedLayout>, "cloudPulledAt" | "cloudMarks">): void {
  latest = textOf(layout.cloudPulledAt)
  const saved = isRecord(layout.cloudMarks) ? layout.cloudMarks : {}
  marks = Object.fromEntries(Object.entries(saved).map(([accountId, mark]) => [accountId, textOf(mark)]))
}

export function cloudMarkOf(accountId: string): string | undefined {
  return marks[accountId] || (Object.keys(marks).length === 0 && latest) || undefined
}

export function setCloudMark(accountId: string, mark: string): void {
  marks = { ...marks, [accountId]: mark }
  latest = mark
}

export function savedCloudMarks(): Pick<SavedLayout, "cloudPulledAt" | "cloudMarks"> {
  return latest ? { cloudPulledAt: latest, cloudMarks: marks } : {}
}
