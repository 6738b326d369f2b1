import { mkdirSync, readdirSync, utimesSync, writeFileSync } from "node:fs"
import { assert, test, vi } from "vitest"
import { createFakeHost } from "../../test/fakeHost.ts"
import { createPastedPictures } from "./pastedPictures.ts"

vi.mock("node:timers/promises", () => ({ setTimeout: async () => {} }))

test("a start removes only pictures that were pasted long ago and that no chat names", async () => {
  using fake = createFakeHost()
  const folder = fake.host.dataFile("attachments")
  for (const one of [folder, fake.host.dataFile("appstate/chats")]) mkdirSync(one, { recursive: true })
  const twoMonthsAgo = Date.now() / 1000 - 60 * 86_400
  for (const name of ["pasted-waiting.png", "pasted-sent.png", "pasted-forgotten.png"]) {
    writeFileSync(`${folder}/${name}`, "x")
    if (name !== "pasted-waiting.png") utimesSync(`${folder}/${name}`, twoMonthsAgo, twoMonthsAgo)
  }
  writeFileSync(fake.host.dataFile("appstate/chats/a.json"), `{"path":"${folder}/pasted-sent.png"}`)

  await createPastedPictures(fake.host, () => true).removeLeftovers()
  assert.sameMembers(readdirSync(folder), ["pasted-waiting.png", "pasted-sent.png"])
})
