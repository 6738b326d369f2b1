import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, onTestFinished, test, vi } from "vitest"
import { useCloudRun } from "./useCloudRun.ts"

function Watcher() {
  const { run, error, isGone } = useCloudRun("run")
  return isGone ? "gone" : error || run?.status
}

const cases = [
  ["a run is followed again when the connection is back", undefined, "No.", "succeeded"],
  ["a run that the server does not know is given up", 404, "gone", "gone"],
] as const

for (const [name, status, meanwhile, afterwards] of cases) {
  test(name, async () => {
    let answer: unknown = { ok: false, error: "No.", status }
    vi.useFakeTimers()
    vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
    vi.stubGlobal("pmr", { api: async () => answer })
    const box = document.createElement("div")
    const root = createRoot(box)
    onTestFinished(() => {
      act(() => root.unmount())
      vi.unstubAllGlobals()
      vi.useRealTimers()
    })
    await act(async () => root.render(<Watcher />))
    await act(() => vi.advanceTimersByTimeAsync(30_000))
    expect(box.textContent).toBe(meanwhile)
    answer = { ok: true, data: { id: "run", status: "succeeded" } }
    await act(() => vi.advanceTimersByTimeAsync(5_000))
    expect(box.textContent).toBe(afterwards)
  })
}
