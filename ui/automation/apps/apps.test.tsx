import { act, useState } from "react"
import { createRoot } from "react-dom/client"
import { afterEach, assert, test, vi } from "vitest"
import type { AppTrigger } from "../../../common/records/automation.ts"
import { useAppStore } from "../../state/store.ts"
import { AppTriggersEditor } from "./AppTriggersEditor.tsx"
import { AttachedAppsEditor } from "./AttachedAppsEditor.tsx"

afterEach(() => void vi.unstubAllGlobals())

async function press(text: string): Promise<void> {
  const button = [...document.querySelectorAll("button")].findLast(
    (one) => (one.title || one.textContent).includes(text) || one.textContent.trim() === text,
  )
  await act(async () => button!.click())
}

function Editors() {
  const [triggers, setTriggers] = useState<readonly AppTrigger[]>([])
  const [attached, setAttached] = useState<readonly string[]>([])
  return (
    <>
      <AppTriggersEditor triggers={triggers} onChange={setTriggers} />
      <AttachedAppsEditor
        value={attached}
        triggerApps={triggers.map(({ toolkit }) => toolkit)}
        onChange={setAttached}
      />
    </>
  )
}

test("an app's event becomes a trigger, whose app stays attached beside those that are picked", async () => {
  vi.stubGlobal("pmr", { connectors: { triggers: async () => ({ triggers: [{ slug: "NEW", name: "New mail" }] }) } })
  useAppStore.setState({ connectorStatus: { slack: true } })
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  await act(async () => root.render(<Editors />))
  for (const text of ["Add a trigger", "Choose an app…", "Gmail", "New mail", "All connected"]) await press(text)
  for (const text of ["New mail · added", "2 selected", "Gmail is not connected"])
    assert.include(document.body.textContent, text)
  await press("None")
  assert.include(document.body.textContent, "1 selected")
  await press("Remove trigger")
  assert.include(document.body.textContent, "No apps attached")
  await act(async () => root.unmount())
})
