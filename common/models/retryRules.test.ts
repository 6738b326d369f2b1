import { expect, test } from "vitest"
import { HttpError } from "./modelErrors.ts"
import { judgeFailure } from "./retryRules.ts"

const away = new HttpError(523, "Could not reach OpenAI.")
const inAnHour = () => Date.now() + 60 * 60_000

test.each([
  ["a chat gives up on a provider that is away", away, { waitsUntil: 0 }, "fail"],
  ["scheduled work waits for it", away, {}, "wait"],
  ["also without the account server between them", new Error("fetch failed"), {}, "wait"],
  ["so it does for one that is overloaded", new HttpError(529, "Overloaded"), {}, "wait"],
  ["one that breaks off its answers is there", new HttpError(503, "Overloaded."), { hasBegun: true }, "fail"],
  ["so is a model server that lacks memory", new HttpError(500, "model requires more system memory"), {}, "fail"],
  ["until its time is over", away, { waitsUntil: Date.now() - 1 }, "fail"],
  ["a model that can take over does", new HttpError(503, "Overloaded."), { hasNextModel: true }, "failOver"],
  ["a used-up account is not waited for", new HttpError(429, "insufficient_quota"), {}, "fail"],
  ["in whichever words", new HttpError(400, "Your credit balance is too low to access the API."), {}, "fail"],
  ["a wrong key is not", new HttpError(403, "The model key was refused."), {}, "fail"],
  ["nor is a missing model", new HttpError(503, "No endpoints found for this model."), {}, "fail"],
])("%s", (_name, error, turn, kind) => {
  const state = { retries: 9, gatewayDown: false, hasBegun: false, hasNextModel: false, isPatient: true, waits: 0 }
  expect(judgeFailure(error, { ...state, waitsUntil: inAnHour(), ...turn }).kind).toBe(kind)
})

test("the pauses grow to five minutes, and end with the time that is left", () => {
  const pause = (waits: number, waitsUntil = inAnHour()) => {
    const step = judgeFailure(away, {
      ...{ retries: 9, gatewayDown: false, hasBegun: false, hasNextModel: false, isPatient: true },
      waits,
      waitsUntil,
    })
    return step.kind === "wait" ? Math.round(step.delayMs / 1000) : null
  }
  expect([0, 1, 2, 9].map((waits) => pause(waits))).toEqual([15, 30, 60, 300])
  expect(pause(9, Date.now() + 20_000)).toBe(20)
})
