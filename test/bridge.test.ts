import { assert, onTestFinished, test } from "vitest"
import { bridgeMembers } from "../common/bridge.ts"
import { startApp } from "./app.ts"

test("the page has every member of the bridge", async () => {
  const app = await startApp()
  onTestFinished(() => app.close())
  const pathsOf = (group: object, prefix: string): string[] =>
    Object.entries(group).flatMap(([name, entry]) =>
      typeof entry.kind === "string" ? prefix + name : pathsOf(entry, `${prefix}${name}.`),
    )
  const absent = `${JSON.stringify(pathsOf(bridgeMembers, ""))}.filter((path) => path.split(".").reduce((part, name) => part?.[name], pmr) === undefined)`
  assert.deepEqual(await app.page(absent), [], "common/bridge/ declares these, but no area of the host answers them")
})
