import { domAnimation, LazyMotion, MotionGlobalConfig } from "framer-motion"
import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, onTestFinished, test, vi } from "vitest"
import type { UpdaterState } from "../../../common/records/reports.ts"
import { UpdateToast } from "./UpdateToast.tsx"

MotionGlobalConfig.skipAnimations = true

test("an update shows its progress, stays away once dismissed, and returns when it is ready", async () => {
  let tell!: (state: UpdaterState) => void
  const onState = (callback: typeof tell) => {
    tell = callback
  }
  const restart = vi.fn(async () => {})
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  vi.stubGlobal("pmr", { updater: { restart, onState } })
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  onTestFinished(() => {
    act(() => root.unmount())
    vi.unstubAllGlobals()
  })
  const press = (selector: string) => act(async () => document.querySelector<HTMLElement>(selector)?.click())
  await act(async () =>
    root.render(
      <LazyMotion features={domAnimation}>
        <UpdateToast />
      </LazyMotion>,
    ),
  )

  await act(async () => tell({ state: "downloading", percent: 40, bytesPerSecond: 512_000 }))
  expect(document.body.textContent).toContain("Pulling only what changed · 500 KB/s")
  await press('[title="Dismiss"]')
  await act(async () => tell({ state: "downloading", percent: 80 }))
  await vi.waitFor(() => expect(document.body.textContent).toBe(""), 10_000)
  await act(async () => tell({ state: "ready", version: "2.0.0" }))
  expect(document.body.textContent).toContain("Update ready to install v2.0.0")
  await press(".primary")
  expect(restart).toHaveBeenCalledOnce()
})
