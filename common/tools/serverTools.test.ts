import { assert, test } from "vitest"
import { offeredNames, toolNamePrefix } from "./serverTools.ts"

const long = "a-server-with-a-very-long-name-that-somebody-has-written-out-whole"
const setUp: Readonly<Record<string, readonly string[]>> = {
  "my server!": ["say.token"],
  tracker: ["issue.delete", "issue_delete", "list"],
  工作: ["clear"],
  家庭: ["clear"],
  s: ["清除", "删除"],
  [long]: [`${"read-".repeat(12)}a`, `${"read-".repeat(12)}b`],
  "my tools": ["clear"],
  "my.tools": ["clear"],
  a: ["b__c"],
  a__b: ["c"],
}

test("every tool of every server has a name of its own, which models accept, in whatever order servers and tools come", () => {
  const servers = Object.keys(setUp)
  const names = servers.flatMap((server) => {
    const tools = setUp[server]!
    const offered = offeredNames(server, tools, servers)
    assert.deepEqual(
      new Map([...offeredNames(server, tools.toReversed(), servers.toReversed())].reverse()),
      new Map(offered),
    )
    for (const name of offered.values()) {
      assert.match(name, /^[A-Za-z0-9_-]{1,64}$/)
      assert.isTrue(name.startsWith(toolNamePrefix(server)), name)
    }
    return [...offered.values()]
  })
  assert.lengthOf(new Set(names), Object.values(setUp).flat().length)
  assert.includeMembers(names, ["mcp__my_server___say_token", "mcp__tracker__list"])
  assert.notInclude(names, "mcp__tracker__issue_delete")
})
