import { expect, test } from "vitest"
import type { EngineEvent } from "../../common/records/models.ts"
import { streamTurn } from "./streamTurn.ts"

const spent = (cost: number): EngineEvent => ({ type: "spent", usage: { cost } })
const done = { type: "done", usage: { cost: 3 } } as EngineEvent
const error: EngineEvent = { type: "error", error: "No." }
const unknown: EngineEvent = { type: "spent", usage: {} }

test.each<[string, EngineEvent[], EngineEvent[], EngineEvent[]]>([
  ["an answer holds it", [spent(1), spent(2), done], [], [done]],
  ["a failure follows it", [spent(1), spent(2), error], [], [spent(2), error]],
  ["a stop during the wait brings it", [spent(1)], [error], [spent(1)]],
  ["a stopped answer adds to it", [spent(1)], [spent(3), error], [spent(3)]],
  ["a stopped answer of unknown cost", [spent(1)], [{ type: "uncounted" }, error], [unknown, spent(1)]],
  ["an answer that was whole before the stop arrived", [spent(1)], [done], [spent(3)]],
])("what broken answers have cost is heard once: %s", async (_name, events, late, heard) => {
  const told: EngineEvent[] = []
  const stop = streamTurn(
    (_request, hear) => {
      for (const event of events) hear(event)
      return () => late.forEach(hear)
    },
    { model: "m", messages: [] },
    (event) => void told.push(event),
  )
  await stop()
  expect(told).toEqual(heard)
})
