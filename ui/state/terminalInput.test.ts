import { assert, test, vi } from "vitest"
import { sendLineToTerminal, writeToTerminal } from "./terminalInput.ts"

test("nothing that is typed meanwhile comes between a line and its Enter", async () => {
  const written: string[] = []
  vi.stubGlobal("pmr", { terminal: { write: (id: string, text: string) => written.push(`${id} ${text}`) } })
  const sent = sendLineToTerminal("a", "make")
  const typed = writeToTerminal("a", "l")
  const next = sendLineToTerminal("a", "ls")
  await writeToTerminal("b", "x")
  assert.deepEqual(written, ["a make", "b x"])
  await Promise.all([sent, typed, next])
  assert.deepEqual(written, ["a make", "b x", "a \r", "a l", "a ls", "a \r"])
})
