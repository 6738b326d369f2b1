import { assert, test } from "vitest"
import { toolNamePrefix, toolNamer } from "./serverTools.ts"

test("every tool of every server has a name of its own, which models accept and which stays", () => {
  const long = "a-server-with-a-very-long-name-that-somebody-has-written-out-whole"
  const tools = [
    ["my server!", "say.token", "mcp__my_server___say_token"],
    ["tracker", "issue.delete", "mcp__tracker__issue_delete"],
    ["tracker", "issue_delete"],
    ["工作", "clear"],
    ["家庭", "clear"],
    ["s", "清除"],
    ["s", "删除"],
    [long, `${"read-".repeat(12)}a`],
    [long, `${"read-".repeat(12)}b`],
  ] as const
  const nameOf = toolNamer()
  const names = tools.map(([server, tool]) => nameOf(server, tool))
  assert.lengthOf(new Set(names), tools.length)
  tools.forEach(([server, tool, expected], index) => {
    const name = names[index]!
    if (expected) assert.equal(name, expected)
    assert.match(name, /^[A-Za-z0-9_-]{1,64}$/)
    assert.isTrue(name.startsWith(toolNamePrefix(server)), name)
    assert.equal(nameOf(server, tool), name)
  })
})
