import { mkdirSync } from "node:fs"
import { delimiter, join } from "node:path"
import { assert, test, vi } from "vitest"
import { createFakeHost } from "../../test/fakeHost.ts"
import { toolSearchPath, userSearchPath } from "./programFolders.ts"

test("the user's own folders come first, and behind the further ones for the tools that are set up here", async () => {
  using fake = createFakeHost()
  const further = join(fake.host.shell.paths.home(), ".local/bin")
  mkdirSync(further, { recursive: true })
  vi.stubEnv("PATH", ["/shims", "/usr/bin"].join(delimiter))
  const [own, tools] = [await userSearchPath(fake.host), await toolSearchPath(fake.host)].map((path) =>
    path.split(delimiter),
  )
  vi.unstubAllEnvs()
  assert.deepEqual([own!.slice(0, 2), own!.includes(further)], [["/shims", "/usr/bin"], true])
  assert.deepEqual([tools!.slice(-2), tools![0]], [["/shims", "/usr/bin"], further])
})
