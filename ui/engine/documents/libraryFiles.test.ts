import { assert, test, vi } from "vitest"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { followAnswers } from "../../state/documentsInWork.ts"
import { useAppStore } from "../../state/store.ts"
import { openLibraryFiles, withCloudFacts } from "./libraryFiles.ts"

const document = (id: string, kind = "markdown") =>
  ({ id, kind, title: id, file: `${id}.${kind === "pdf" ? "pdf" : "md"}` }) as LibraryEntry
vi.stubGlobal("pmr", { library: { path: async () => "/my files/l" } })
useAppStore.setState(({ ui }) => ({
  library: [
    document("doc_own"),
    document("doc_sent"),
    document("doc_theirs"),
    document("doc_pdf", "pdf"),
    document("doc_kept"),
  ],
  cloudDocs: [
    { id: "c1", kind: "library", local_id: "doc_sent", share_count: 1 } as CollabDocument,
    { id: "c4", kind: "library", local_id: "doc_kept", share_count: 0 } as CollabDocument,
  ],
  chats: { docked: { id: "docked", libraryDocId: "doc_theirs" } as never },
  ui: { ...ui, cloudMirrors: { c2: "doc_theirs", c3: "doc_pdf" }, mirrorOnlyDocIds: ["doc_theirs", "doc_pdf"] },
}))

const calls = [
  ["a document that nobody shares", "edit_file", { path: "/my files/l/doc_own.md" }, "", ""],
  ["one of the user's that others open", "edit_file", { path: "/my files/l/doc_sent.md" }, "", "which others open"],
  [
    "one that only the user opens",
    "edit_file",
    { path: "/my files/l/doc_kept.md" },
    "",
    "copy in the cloud still shows",
  ],
  ["a file of its name elsewhere", "edit_file", { path: "doc_sent.md" }, "", ""],
  ["the file itself, from its folder", "edit_file", { path: "../l/doc_sent.md" }, "", "upload_library_doc"],
  ["a save over it", "save_document", { path: "a.md", id: "doc_sent" }, "", "upload_library_doc"],
  ["a link to it in another file", "write_file", { path: "a.md", content: "doc_theirs" }, "", ""],
  ["the copy of somebody else's", "read_file", { path: "/my files/l/doc_theirs.md" }, 'its id there is "c2"', ""],
  ["the same by a command", "run_shell", { command: "cat '/my files/l/doc_theirs.md'" }, "cloud_read", ""],
  ["the same without quotes", "run_shell", { command: "cat /my\\ files/l/doc_theirs.md" }, "cloud_read", ""],
  ["its id alone in a command", "run_shell", { command: "echo doc_theirs; cat doc_theirs.md" }, "", ""],
  ["the user's notes about it", "write_file", { path: "about-doc_theirs.md", content: "" }, "", ""],
  ["the same in the chat beside it", "edit_file", { path: "/my files/l/doc_theirs.md" }, "", "", "docked"],
  ["somebody else's PDF, to read it", "read_pdf", { path: "/my files/l/doc_pdf.pdf" }, "", ""],
  ["somebody else's PDF, to change it", "edit_pdf", { path: "/my files/l/doc_pdf.pdf" }, "alone can change it", ""],
  ["a copy of it in the working folder", "edit_pdf", { path: "doc_pdf.pdf" }, "", ""],
] as const

for (const [name, tool, args, refusal, note, chatId] of calls) {
  test(name, async () => {
    const place = { folder: "/my files/work", chatId }
    const refused = await openLibraryFiles(tool, args, place).then(() => "", String)
    assert.include(refused, refusal || refused)
    assert.equal(refused !== "", refusal !== "")
    const told = await withCloudFacts(tool, args, "Done.", place)
    assert.equal(told !== "Done.", note !== "")
    assert.include(told, note)
  })
}

test("an answer works on the documents that it may change, and not on those that it only reads", async () => {
  const inWork: string[] = []
  const duringAnswer = (id: string) => () => inWork.push(id)
  vi.stubGlobal("pmr", { library: { path: async () => "/my files/l", duringAnswer } })
  const state = useAppStore.getState()
  const answering = { ...state, streaming: { chat: true } }
  followAnswers(answering, state)
  const place = { folder: "/work", chatId: "chat" }
  await openLibraryFiles("read_file", { path: "/my files/l/doc_own.md" }, place)
  await openLibraryFiles("edit_file", { path: "/my files/l/doc_sent.md" }, place)
  await openLibraryFiles("run_shell", { command: "sort -o '/my files/l/doc_kept.md' a" }, place)
  followAnswers(state, answering)
  assert.deepEqual(inWork, ["doc_sent", "doc_kept"])
})

test("the list names what others share as documents of the cloud, in their places", async () => {
  const documents = useAppStore.getState().library.map(({ id, kind }) => ({ id, kind, title: id, path: `/l/${id}` }))
  const listed = JSON.stringify({ ok: true, count: 4, documents })
  const place = { folder: "/work", chatId: "" }
  const list = JSON.parse(await withCloudFacts("list_library", {}, listed, place))
  assert.deepEqual(list.documents.slice(0, 2), documents.slice(0, 2))
  assert.notProperty(list.documents[2], "path")
  assert.include(list.documents[2].shared, "cloud_read")
  assert.include(list.documents[3], { path: "/l/doc_pdf" })
})

test("an agent hears when a note has gone on from its copy in the cloud", async () => {
  let content = "Ten"
  vi.stubGlobal("pmr", {
    memory: { read: async () => ({ name: "Prices", content }) },
    exchangedTexts: { get: async () => ({ cloudId: "c9", text: "Ten", facts: "" }) },
  })
  useAppStore.setState({
    memoryVaults: [{ id: "v", name: "Work", path: "/v" }],
    cloudDocs: [{ id: "c9", kind: "memory" } as CollabDocument],
    cloudNotes: { c9: { vaultId: "v", name: "Prices" } },
  })
  const update = (name: string) =>
    withCloudFacts("update_memory", {}, JSON.stringify({ ok: true, updated: name, vault: "Work" }), {
      folder: null,
      chatId: "",
    })
  assert.notInclude(await update("Prices"), "cloud_copy")
  content = "Twelve"
  assert.include(await update("Prices"), "upload_memory_note")
  assert.notInclude(await update("Others"), "cloud_copy")
})
