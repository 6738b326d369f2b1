import { assert, test } from "vitest"
import type { Turn } from "../../state/turnDrivers.ts"
import { namesRefused, noteAnswer } from "./refusedPlaces.ts"

test("what the user allows after a refusal is open again, and nothing around it", () => {
  const turn = { chatId: "c" } as Turn
  const answer = (name: string, isApproved: boolean, args: { path?: string; command?: string }) =>
    noteAnswer(turn, name, { ...args, _places: new Map([["~", "/home/ada"]]) }, isApproved, "/home/ada/work", [])
  const commands = ["ls ~/private", "cat ~/private/id.md", "cat ~/private/tax.md", 'wc "$HOME/private/tax 2025.md"']
  const asking = () => commands.filter((command) => namesRefused(turn, "run_shell", { command }))
  const [folder, id, tax, older] = commands

  assert.deepEqual(asking(), [])
  answer("list_dir", false, { path: "/home/ada/private" })
  assert.deepEqual(asking(), commands)
  answer("read_file", true, { path: "/home/ada/private/tax.md" })
  assert.deepEqual(asking(), [folder, id, older])
  answer("run_shell", true, { command: 'cat "/home/ada/private/tax 2025.md" | head' })
  assert.deepEqual(asking(), [folder, id])
  answer("list_dir", true, { path: "/home/ada/private" })
  assert.deepEqual(asking(), [])
  answer("read_file", false, { path: "/home/ada/private/tax.md" })
  assert.deepEqual(asking(), [tax])
})
