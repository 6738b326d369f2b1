import { expect, test } from "vitest"
import type { EngineEvent } from "../../common/records/models.ts"
import { streamTurn } from "./streamTurn.ts"

const spent = (cost: number): EngineEvent => ({ type: "spent", usage: { cost } })
const done = { type: "done", usage: { cost: 3 } } as EngineEvent
const error: EngineEvent = { type: "error", error: "No." }

test.each<[string, EngineEvent[], EngineEvent[]]>([
  ["an answer holds it", [spent(1), spent(2), done], [done]],
  ["a failure follows it", [spent(1), spent(2), error], [spent(2), error]],
  ["a stop during the wait brings it", [spent(1)], [spent(1)]],
])("what broken answers have cost is heard once: %s", (_name, events, heard) => {
  const told: EngineEvent[] = []
  const stop = streamTurn(
    (_request, hear) => {
      for (const event of events) hear(event)
      return () => {}
    },
    { model: "m", messages: [] },
    (event) => void told.push(event),
  )
  stop()
  expect(told).toEqual(heard)
})
