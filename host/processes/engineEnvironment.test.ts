import { mkdirSync } from "node:fs"
import { delimiter, join } from "node:path"
import { afterEach, assert, test, vi } from "vitest"
import { createFakeHost } from "../../test/fakeHost.ts"
import { augmentedEnv } from "./engineEnvironment.ts"

afterEach(() => vi.unstubAllEnvs())

test("a command-line agent gets no foreign key, and finds programs that only the user's shell knows", async () => {
  vi.stubEnv("ANTHROPIC_API_KEY", "key")
  vi.stubEnv("PATH", "/usr/bin")
  vi.stubEnv("Path", "/old")
  using fake = createFakeHost()
  const programs = join(fake.host.shell.paths.home(), ".local/bin")
  mkdirSync(programs, { recursive: true })

  const env = await augmentedEnv(fake.host, "claude")
  assert.notProperty(env, "ANTHROPIC_API_KEY")
  assert.notProperty(env, "Path")
  assert.equal(env.PATH?.split(delimiter)[0], programs)
  assert.equal(env.PATH?.split(delimiter).at(-1), "/usr/bin")
  assert.equal((await augmentedEnv(fake.host, "gcloud")).ANTHROPIC_API_KEY, "key")
})
