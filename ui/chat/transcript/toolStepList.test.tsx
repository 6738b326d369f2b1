import { act, type ReactElement } from "react"
import { createRoot } from "react-dom/client"
import { expect, onTestFinished, test, vi } from "vitest"
import type { ToolStep } from "../../../common/records/tools.ts"
import { toolTrace } from "../../tools/labels.ts"
import { ToolStepList } from "./ToolStepList.tsx"

async function draw(list: ReactElement) {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  const page = document.createElement("div")
  const root = createRoot(page)
  await act(async () => root.render(list))
  onTestFinished(async () => {
    await act(async () => root.unmount())
    vi.unstubAllGlobals()
  })
  return page
}

const pipe = `cat notes.md | ${"sort | ".repeat(20)}uniq`
test.each([
  ["a long command shows that it goes on", pipe, `${pipe.slice(0, 70)}…`],
  ["a command of several lines stands in one", "cd a\nls", "cd a⏎ls"],
])("%s, and all of it as it ran on a press", async (_, command, line) => {
  const step: ToolStep = { id: "s", name: "run_shell", status: "done", ...toolTrace("run_shell", { command }) }
  const page = await draw(<ToolStepList title="Steps" steps={[step]} />)
  expect(page.textContent).toBe(`Run command${line}`)
  await act(async () => page.querySelector("button")!.click())
  expect(page.textContent).toBe(`Run command${command}`)
})

test("of the many calls of a running script the newest are drawn, and those at work; all on a press", async () => {
  const script: ToolStep = { id: "s", name: "run_tools", label: "Script", status: "running" }
  const calls = Array.from({ length: 200 }, (_, n): ToolStep => {
    return { id: `${n}`, name: "grep", label: `call ${n}`, status: n === 3 ? "running" : "done", parent: "s" }
  })
  const page = await draw(<ToolStepList title="Steps" steps={[script, ...calls]} />)
  const shown = () => [...page.querySelectorAll(".step .step b")].map((name) => name.textContent)
  expect(shown()).toEqual(["call 3", ...calls.slice(-8).map(({ label }) => label)])
  await act(async () => page.querySelector("button")!.click())
  expect(shown()).toHaveLength(200)
})
