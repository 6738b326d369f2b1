import { chmodSync, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { assert, test } from "vitest"
import { createFakeHost } from "../../test/fakeHost.ts"
import { removeStagedFile, stageFile } from "./stageFile.ts"

test("a staged file follows its source until somebody else has touched it", async () => {
  using fake = createFakeHost()
  const [source, target] = [join(fake.userData, "pack/plan.md"), join(fake.userData, "work/plan.md")]
  const write = (path: string, text: string) => {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
  }
  const stage = async (expected: boolean, text: string) => {
    assert.equal(await stageFile(fake.host, source, target), expected)
    assert.equal(readFileSync(target, "utf8"), text)
  }

  write(source, "first")
  write(target, "the user's own")
  await stage(false, "the user's own")
  await removeStagedFile(fake.host, target)
  assert.isTrue(existsSync(target))

  write(target, "first")
  await stage(true, "first")
  write(source, "second")
  await stage(true, "second")
  write(target, "edited by the agent")
  await stage(false, "edited by the agent")
  await removeStagedFile(fake.host, target)
  assert.isTrue(existsSync(target))

  write(target, "second")
  await removeStagedFile(fake.host, target)
  assert.isFalse(existsSync(target))
  write(target, "second")
  await removeStagedFile(fake.host, target)
  assert.isTrue(existsSync(target), "what was not staged again is not ours")

  assert.isFalse(await stageFile(fake.host, join(fake.userData, "missing"), target))
})

test.skipIf(process.platform === "win32")("a script can be run where it was staged, also long ago", async () => {
  using fake = createFakeHost()
  const [source, target] = [join(fake.userData, "mixdown.sh"), join(fake.userData, "work.sh")]
  mkdirSync(fake.userData, { recursive: true })
  const isRunnable = () => (statSync(target).mode & 0o111) !== 0
  writeFileSync(source, "#!/bin/sh")
  await stageFile(fake.host, source, target)
  assert.isFalse(isRunnable())
  chmodSync(source, 0o755)
  await stageFile(fake.host, source, target)
  assert.isTrue(isRunnable())
  writeFileSync(source, "#!/bin/sh\nls")
  await stageFile(fake.host, source, target)
  assert.isTrue(isRunnable())
})
