import { assert, test } from "vitest"
import { formatCommandLine, parseCommandLine } from "./commandLine.ts"

test.each<[line: string, words: [string, ...string[]]]>([
  ["npx -y pkg", ["npx", "-y", "pkg"]],
  ['npx "my server"', ["npx", "my server"]],
  [`run '{"limit": 10}' ""`, ["run", '{"limit": 10}', ""]],
  [`run --name="x" it's`, ["run", '--name="x"', "it's"]],
  [`"/My Tools/run" "it's "'"'`, ["/My Tools/run", `it's "`]],
])("%s is written and read alike", (line, [command, ...args]) => {
  assert.deepEqual(parseCommandLine(line), { command, args })
  assert.equal(formatCommandLine(command, args), line)
})
