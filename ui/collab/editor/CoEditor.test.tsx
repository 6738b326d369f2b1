import { act } from "react"
import { createRoot } from "react-dom/client"
import { afterEach, assert, test, vi } from "vitest"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import { TestServer } from "../../../test/page/testServer.ts"
import { CoEditor } from "./CoEditor.tsx"

const doc = {
  id: "d",
  title: "Fair",
  doc_kind: "markdown",
  my_role: "editor",
  owner: { name: "", email: "ada@example.org" },
} as CollabDocument

afterEach(() => vi.unstubAllGlobals())

async function show(editor: React.ReactNode) {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  const element = document.body.appendChild(document.createElement("div"))
  const root = createRoot(element)
  await act(async () => root.render(editor))
  return { element, close: () => act(async () => root.unmount()) }
}

test("without a lent session the editor opens its own, and closes it", async () => {
  const server = new TestServer("Tents")
  const { element, close } = await show(
    <CoEditor doc={doc} identity={{ name: "Kim", email: "kim@example.org" }} onClose={() => {}} />,
  )
  assert.include(element.textContent, "FairEditing as Kim · sandbox peer")
  assert.equal(element.querySelector(".cm-content")?.textContent, "Tents")
  assert.equal(element.querySelector<HTMLElement>(".cm-line")?.dir, "auto")
  await close()
  await vi.waitFor(() => assert.isAbove(server.stateSeq, 0))
})

test("a document that cannot be opened says why", async () => {
  new TestServer().isDown = true
  const { element, close } = await show(<CoEditor doc={doc} onClose={() => {}} />)
  assert.include(element.textContent, "Shared by ada@example.org · you can edit")
  assert.include(element.textContent, "Couldn’t open the shared documentCould not reach the server.")
  assert.notInclude(element.textContent, "saved")
  await close()
})
