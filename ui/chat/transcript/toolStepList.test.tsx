import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, test, vi } from "vitest"
import type { ToolStep } from "../../../common/records/tools.ts"
import { ToolStepList } from "./ToolStepList.tsx"

test("of the many calls of a running script the newest are drawn, and those at work; all on a press", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  const script: ToolStep = { id: "s", name: "run_tools", label: "Script", status: "running" }
  const calls = Array.from({ length: 200 }, (_, n): ToolStep => {
    return { id: `${n}`, name: "grep", label: `call ${n}`, status: n === 3 ? "running" : "done", parent: "s" }
  })
  const page = document.createElement("div")
  const root = createRoot(page)
  await act(async () => root.render(<ToolStepList title="Steps" steps={[script, ...calls]} />))
  const shown = () => [...page.querySelectorAll(".step .step b")].map((name) => name.textContent)
  expect(shown()).toEqual(["call 3", ...calls.slice(-8).map(({ label }) => label)])
  await act(async () => page.querySelector("button")!.click())
  expect(shown()).toHaveLength(200)
  await act(async () => root.unmount())
  vi.unstubAllGlobals()
})
