import { assert, test } from "vitest"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { ownDocuments, titleOf } from "./ownDocuments.ts"

test("what the user has in the cloud and on this computer is listed once, the newest first, without what is others'", () => {
  const entry = (title: string, createdAt: number) => ({ id: title, title, createdAt }) as LibraryEntry
  const library = [entry("plan", 1), entry("copy", 2), entry("notes", 3), entry("of-bob", 4)]
  const document = (title: string, second: number, local_id: string | null) =>
    ({ id: `c-${title}`, title, local_id, updated_at: new Date(second).toISOString() }) as CollabDocument
  const cloud = [document("Plan", 9, "plan"), document("Report", 2, null), document("Alone", 0, "deleted")]
  const ui = { cloudMirrors: { "c-Report": "copy" }, mirrorOnlyDocIds: ["of-bob"] }
  assert.deepEqual(ownDocuments(cloud, library, ui).map(titleOf), ["Plan", "notes", "Report", "Alone"])
})
