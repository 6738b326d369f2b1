import { assert, test } from "vitest"
import type { ModelMessage } from "../../../common/records/models.ts"
import { markAnthropicCaching } from "./cacheMarkers.ts"

// One letter a message: System, User, Assistant, Tool; small letters have no text of their own.
const cases = [
  ["system prompt, last question and newest result are marked", "SUATUATAT", true, [0, 4, 8]],
  ["without the tail marker two remain", "SUATUATAT", false, [0, 4]],
  ["a call without text leaves the marker to the result before it", "SUATa", true, [0, 1, 3]],
  ["a question with a picture leaves the marker to an earlier one", "SUAu", true, [0, 1, 2]],
  ["a first message of the user is never marked", "U", true, []],
] as const

const roles = { S: "system", U: "user", A: "assistant", T: "tool" } as const

test.each(cases)("%s", (_name, letters, withTail, expected) => {
  const messages = [...letters].map((letter): ModelMessage => {
    const role = roles[letter.toUpperCase() as keyof typeof roles]
    return { role, content: letter === letter.toUpperCase() ? "text" : [] }
  })
  const before = structuredClone(messages)
  const marked = markAnthropicCaching(messages, withTail).flatMap((message, index) =>
    JSON.stringify(message).includes("cache_control") ? [index] : [],
  )
  assert.deepEqual(marked, [...expected])
  assert.deepEqual(messages, before)
})
