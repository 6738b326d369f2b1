import { assert, test } from "vitest"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import { useAppStore } from "../../state/store.ts"
import { withCloudCopyNote } from "./cloudCopyNote.ts"

test("the model hears that others still see the document from before its save", () => {
  useAppStore.setState({ cloudDocs: [{ id: "c", kind: "library", local_id: "shared" } as CollabDocument] })
  const saved = (id: string) => JSON.stringify({ ok: true, id })
  assert.include(withCloudCopyNote("save_dashboard", saved("shared")), "upload_library_doc")
  assert.equal(withCloudCopyNote("save_dashboard", saved("own")), saved("own"))
})
