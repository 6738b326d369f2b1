import { act } from "react"
import { createRoot } from "react-dom/client"
import { assert, onTestFinished, test, vi } from "vitest"
import { FEATURES } from "../../../common/features.ts"
import { useShownNotes } from "../useShownNotes.ts"
import { ModelNodeCard } from "./ModelNodeCard.tsx"

FEATURES.vrel = true

const answers: Record<string, unknown> = {
  vrelGetModel: { name: "Scribe", family: "vrel-1", ready: true, version: 3, items_trained: 1, items_new: 0 },
  vrelListCorpus: [{ title: "scribe", status: "trained", source: "note", chars: 12_400 }],
}

function Learned() {
  const { modelNodes, graphEdges } = useShownNotes({ vaultId: undefined, scope: "all", hiddenKinds: new Set() })
  const item = modelNodes[1]
  return (
    <>
      <output>{graphEdges.map(({ source, target }) => `${source} to ${target}`)}</output>
      {item && <ModelNodeCard node={item} onClose={() => {}} />}
    </>
  )
}

test("a personal model stands in the graph with what it has learned, each under a name of its own", async () => {
  const api = async (method: string, _team: unknown, family: unknown) =>
    family === "vrel-1" ? { ok: true, data: answers[method] } : { ok: false, error: "Not found", status: 404 }
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  vi.stubGlobal("pmr", { isDesktop: true, api })
  const page = document.createElement("div")
  const root = createRoot(page)
  onTestFinished(() => act(() => root.unmount()))
  await act(async () => root.render(<Learned />))

  assert.equal(page.querySelector("output")?.textContent, "Scribe to scribe (2)")
  assert.match(page.textContent, /scribe \(2\)Learned by Vrel 1\.0In the weights.*12k chars/)
})
