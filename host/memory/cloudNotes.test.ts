import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { afterAll, assert, test } from "vitest"
import { type CloudNoteList, createCloudNotes } from "./cloudNotes.ts"

const folder = mkdtempSync(join(tmpdir(), "cloud-notes-"))
afterAll(() => rmSync(folder, { recursive: true }))

const cases: readonly (readonly [string, (list: CloudNoteList) => void, object])[] = [
  [
    "a new name is told to the cloud",
    (list) => list.rename("v", "Todo", "List"),
    { own: { vaultId: "v", name: "List" } },
  ],
  [
    "that of a note which has another one there is not",
    (list) => list.rename("v", "Shop (cloud)", "Store"),
    { beside: { vaultId: "v", name: "Store", cloudName: "Shop" } },
  ],
  ["a deletion is", (list) => list.rename("v", "Todo", null), { own: { vaultId: "v", name: null } }],
  ["a new note does not get the document of the one before", (list) => list.begin("v", "todo"), { own: undefined }],
  [
    "nor does one that gets its name",
    (list) => list.rename("v", "Shop (cloud)", "Todo"),
    { own: undefined, beside: { vaultId: "v", name: "Todo", cloudName: "Shop" } },
  ],
  ["nor one that comes after another program", (list) => list.keepOnly("v", ["Shop (cloud)"]), { own: undefined }],
  [
    "nor a note of another folder",
    (list) => list.moveVault("v", "/a", "/b"),
    {
      own: { vaultId: "v /a", name: "Todo", cloudName: "Todo" },
      beside: { vaultId: "v /a", name: "Shop (cloud)", cloudName: "Shop" },
    },
  ],
  [
    "until the folder is back",
    (list) => {
      list.moveVault("v", "/a", "/b")
      list.begin("v", "Todo")
      list.keepOnly("v", [])
      list.moveVault("v", "/b", "/a")
    },
    {},
  ],
]

for (const [index, [name, change, changed]] of cases.entries()) {
  test(name, () => {
    const list = createCloudNotes(join(folder, `${index}.json`))
    const notes = {
      own: { vaultId: "v", name: "Todo", cloudName: "Todo" },
      beside: { vaultId: "v", name: "Shop (cloud)", cloudName: "Shop" },
      other: { vaultId: "w", name: "Todo", cloudName: "Todo" },
    }
    for (const [id, note] of Object.entries(notes)) list.set(id, note)
    change(list)
    assert.deepEqual(list.all(), JSON.parse(JSON.stringify({ ...notes, ...changed })))
  })
}
