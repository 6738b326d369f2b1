import { execFile, spawnSync } from "node:child_process"
import { createSocket } from "node:dgram"
import { lookup } from "node:dns/promises"
import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { promisify } from "node:util"
import { assert, onTestFinished, type TestContext, test } from "vitest"
import type { CardPicture, LibraryEntry } from "../../common/records/library.ts"
import { startApp, store } from "../app.ts"
import { root } from "../driver/folders.ts"
import { needs } from "../needs.ts"

// A name that is looked up reaches its owner's name server, with whatever has been written into it. To hear the names
// this file runs itself again, with a network and a resolver of its own; those of the computer stay as they are.

const isInside = process.env.PMR_OWN_RESOLVER === "1"
const NAMESPACES = process.getuid?.() === 0 ? ["--mount", "--net"] : ["--map-root-user", "--mount", "--net"]
const canHaveOwn = spawnSync("unshare", [...NAMESPACES, "ip", "link", "set", "lo", "up"]).status === 0

// It starts a whole run of its own.
test("a document has no name looked up, neither in the viewer nor for its card", { timeout: 300_000 }, (context) =>
  isInside ? listenForNames() : runAgainInside(context),
)

async function runAgainInside(context: TestContext): Promise<void> {
  needs(context, ["iproute2"])
  context.skip(!canHaveOwn, "This computer lets no test have a network of its own.")
  const folder = mkdtempSync(join(tmpdir(), "pelmora-resolver-"))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const resolver = join(folder, "resolv.conf")
  writeFileSync(resolver, "nameserver 127.0.0.1\n")
  const script = `ip link set lo up && mount --bind "$0" /etc/resolv.conf && exec "$@"`
  const again = [
    process.execPath,
    "node_modules/vitest/vitest.mjs",
    "run",
    "--project=application",
    import.meta.filename,
  ]
  const env = { ...process.env, PMR_OWN_RESOLVER: "1" }
  await promisify(execFile)("unshare", [...NAMESPACES, "sh", "-c", script, resolver, ...again], { cwd: root, env })
}

async function listenForNames(): Promise<void> {
  const names: string[] = []
  const nameServer = createSocket("udp4").on("message", (question, { port, address }) => {
    names.push(
      question
        .toString("latin1", 12)
        .replace(/[^a-z]+/g, " ")
        .trim(),
    )
    question.writeUInt16BE(0x8183, 2) // "no such name"
    nameServer.send(question, port, address)
  })
  await new Promise<void>((resolve) => nameServer.bind(53, "127.0.0.1", resolve))
  const app = await startApp()
  onTestFinished(() => app.close().finally(() => nameServer.close()))
  await app.signUp()
  await app.page(`void addEventListener("message", ({ data }) => { window.hasCalled ||= data === "called" })`)

  const { id } = await app.bridge<LibraryEntry>("library.save", { title: "Caller", kind: "html" }, CALLER)
  assert.isTrue((await app.bridge<CardPicture>("library.thumb", { id })).ok)
  await app.page(`${store}.loadLibrary()`)
  await app.page(`${store}.openLibraryDoc(${JSON.stringify(id)})`)
  await app.waitUntil("window.hasCalled")

  await lookup("myself.example").catch(() => {})
  assert.include(names.join(), "myself example", "whatever comes is heard")
  assert.deepEqual(
    names.filter((name) => name.includes("secret")),
    [],
  )
}

const CALLER = `<h1>Caller</h1><script type="module">
const iceServers = [{ urls: "turn:secret.relay.example:3478?transport=tcp", username: "a", credential: "b" }]
const [one, other] = [new RTCPeerConnection({ iceServers }), new RTCPeerConnection({ iceServers })]
one.createDataChannel("x")
await one.setLocalDescription()
await other.setRemoteDescription(one.localDescription)
await other.setLocalDescription()
await one.setRemoteDescription(other.localDescription)
await one.addIceCandidate({ candidate: "candidate:1 1 udp 1 secret.peer.example 9999 typ host", sdpMid: "0" })
setTimeout(() => parent.postMessage("called", "*"), 2000)
</script>`
