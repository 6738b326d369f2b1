import { act } from "react"
import { createRoot } from "react-dom/client"
import { expect, onTestFinished, test, vi } from "vitest"
import { Answers } from "./Consent.tsx"

test("the second press of a double click does not answer the question that has just come up", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true)
  vi.useFakeTimers()
  const root = createRoot(document.body.appendChild(document.createElement("div")))
  onTestFinished(() => {
    act(() => root.unmount())
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  const answers: string[] = []
  const ask = (question: string) =>
    act(() =>
      root.render(
        <Answers key={question} refuse="Deny" agree="Allow" onAnswer={(yes) => answers.push(`${question} ${yes}`)} />,
      ),
    )
  const press = () => act(() => document.querySelector<HTMLElement>(".primary")?.click())
  const wait = (ms: number) => act(() => vi.advanceTimersByTime(ms))

  ask("ls")
  wait(1000)
  press()
  ask("curl")
  wait(500)
  press()
  expect(answers).toEqual(["ls true"])
  wait(500)
  press()
  expect(answers).toEqual(["ls true", "curl true"])
})
