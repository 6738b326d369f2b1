import { act } from "react"
import { createRoot } from "react-dom/client"
import { assert, test, vi } from "vitest"
import { useAppStore } from "../../state/store.ts"
import { ConnectAssistantPrompt } from "./ConnectAssistantPrompt.tsx"

// This build has no command-line engine switched on.
vi.mock("../../models/engines.ts", async (original) => ({
  ...(await original<object>()),
  enabledCliEngines: ["codex"],
  cliEnginesAvailable: () => true,
}))

test("after the welcome an engine that is not signed in is offered, once", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  vi.stubGlobal("pmr", { isDesktop: true })
  useAppStore.setState(({ auth, cliSetup }) => ({
    auth: { ...auth, status: "signedIn" },
    cliSetup: { ...cliSetup, codex: { ...cliSetup.codex!, loaded: true, supported: true, signedIn: false } },
  }))
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  await act(async () => root.render(<ConnectAssistantPrompt />))
  assert.notInclude(document.body.textContent, "Connect an AI assistant")
  await act(async () => useAppStore.getState().patchSettings({ welcomeSeen: true }))
  assert.include(document.body.textContent, "Connect an AI assistant")
  await act(async () => document.querySelector<HTMLElement>(".first-run > footer button")!.click())
  assert.isTrue(useAppStore.getState().settings.assistantsSetupSeen)
  await act(async () => root.unmount())
})
