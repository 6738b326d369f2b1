import { execFileSync, spawn } from "node:child_process"
import { createHash } from "node:crypto"
import { once } from "node:events"
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import path from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { Response } from "undici"
import { afterAll, assert, beforeAll, test } from "vitest"
import type { httpFetch } from "../../http.ts"
import type { UpdateEvent } from "../shell.ts"
import { replaceApplication } from "./replaceApplication.ts"
import { createUpdateClient, isNewer } from "./updateClient.ts"

const folder = mkdtempSync(path.join(tmpdir(), "pelmora-update-"))
const application = path.join(folder, "application")
let archive: Buffer

beforeAll(() => {
  for (const [name, version] of [
    ["application", "1.0.0"],
    ["packed", "1.2.0"],
  ] as const) {
    mkdirSync(path.join(folder, name))
    writeFileSync(path.join(folder, name, "version"), version)
  }
  execFileSync("tar", ["-czf", path.join(folder, "new.tar.gz"), "-C", path.join(folder, "packed"), "."])
  archive = readFileSync(path.join(folder, "new.tar.gz"))
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/** A client whose feed offers a version, and what it tells until it has nothing more to do. */
async function check(offered: Record<string, unknown>, feed = "https://updates.invalid/feed.json") {
  const sha512 = createHash("sha512").update(archive).digest("hex")
  const release = { version: "1.2.0", archive: "new.tar.gz", size: archive.length, sha512, ...offered }
  const fetch = async (url: string | URL) =>
    String(url).includes("moved")
      ? Response.redirect("http://updates.invalid/new.tar.gz")
      : new Response(String(url).endsWith(".json") ? JSON.stringify(release) : archive)
  const events: UpdateEvent[] = []
  const client = createUpdateClient({
    feed,
    version: "1.0.0",
    applicationFolder: application,
    scratchFolder: () => path.join(folder, "scratch"),
    quit: async () => true,
    fetch: fetch as typeof httpFetch,
  })
  const settled = new Promise<void>((resolve) => {
    client.on((event) => {
      events.push(event)
      if (["none", "downloaded", "error"].includes(event.type)) resolve()
    })
  })
  await client.check().catch(() => {})
  await settled
  return { client, last: events.at(-1) }
}

test("nothing is unpacked unless its digest is right", async () => {
  for (const [offered, message] of [
    [{ sha512: "0".repeat(128) }, "The update is damaged."],
    [{ archive: "moved.tar.gz" }, "The download was led to an address that is not https."],
    [{ size: 10 }, "The update is larger than announced."],
    [{ archive: "http://updates.invalid/new.tar.gz" }, "Updates come from https addresses only."],
    [{ size: "many" }, "The update feed is damaged."],
  ] as const) {
    const { client, last } = await check(offered)
    assert.deepEqual(last, { type: "error", message })
    await client.installOnQuit()
    assert.isFalse(existsSync(`${application}.new`))
  }
})

test("a newer version lies ready beside the running one", async () => {
  const { last } = await check({})
  assert.deepEqual(last, { type: "downloaded", version: "1.2.0" })
  assert.equal(readFileSync(path.join(`${application}.new`, "version"), "utf8"), "1.2.0")
  assert.equal(readFileSync(path.join(application, "version"), "utf8"), "1.0.0")
})

test("versions are compared by their numbers", () => {
  assert.isTrue(isNewer("1.10.0", "1.9.2"))
  assert.isFalse(isNewer("1.9.2", "1.9.2"))
  assert.isFalse(isNewer("0.9", "1"))
})

if (process.platform !== "win32") {
  test("the new version takes the old one's place once that has ended, and starts", async () => {
    const running = spawn("sleep", ["0.5"])
    const started = path.join(folder, "started")
    const command = ["cp", path.join(application, "version"), started] as const
    await replaceApplication({
      pid: running.pid as number,
      folder: application,
      newFolder: `${application}.new`,
      command,
    })
    await once(running, "exit")
    assert.equal(readFileSync(path.join(application, "version"), "utf8"), "1.0.0")
    while (!existsSync(started)) await wait(20)
    assert.equal(readFileSync(started, "utf8"), "1.2.0")
    assert.isFalse(existsSync(`${application}.old`))
  })
}
