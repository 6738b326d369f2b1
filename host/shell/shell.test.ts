import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { createServer, type Server } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import path from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { fileURLToPath } from "node:url"
import { build, type Rolldown } from "vite"
import { afterAll, assert, beforeAll, describe, test } from "vitest"
import { createShell, type TestShell } from "./createShell.ts"
import type { HiddenPage, MainWindow, SchemeAnswer, SchemeRequest } from "./shell.ts"

// One start of the real thing, without a display. Everything is written into a folder of its own.
const folder = mkdtempSync(path.join(tmpdir(), "pelmora-shell-"))
const letter = path.join(folder, "letter.txt")
const heard: unknown[] = []
const openedOutside: string[] = []
const ranges: string[] = []
let hasExited = false
let shell: TestShell
let window: MainWindow

const PAGE = `<!doctype html>
<meta http-equiv="Content-Security-Policy" content="default-src 'self'; script-src 'self' 'unsafe-inline'; style-src 'unsafe-inline'; worker-src blob:;
  media-src pmr-media:; frame-src pmr-doc:">
<title>Pelmora</title>
<div id="zone" style="height: 300px">Drop a file here</div>
<textarea id="note"></textarea>
<a href="https://example.org/news" style="position: fixed; left: 0; top: 400px; font-size: 50px">News</a>
<script>
  addEventListener("pagehide", () => pmr.terminal.write("page", "goodbye"))
  addEventListener("dragover", (event) => event.preventDefault())
  const dropped = new Promise((resolve) => {
    zone.addEventListener("drop", ({ dataTransfer: { files } }) => resolve([files[0].name, pmr.pathForFile(files[0])]))
  })
  const received = []
  pmr.terminal.onData((id, text) => received.push(text.length))
  const until = async (isTrue) => { while (!isTrue()) await new Promise((resolve) => setTimeout(resolve, 10)) }
  const nextMessage = () => new Promise((resolve) => addEventListener("message", ({ data }) => resolve(data), { once: true }))
</script>`
const DOCUMENT = `<!doctype html><script type="module">
  import { greeting } from "pmr-doc://lib/greeting.js"
  parent.postMessage([greeting, origin, typeof pmr, typeof pmrSend, typeof pmrReceive], "*")
</script>`

const FORM = `<!doctype html><title>Form</title><form><input name="city" style="font-size: 99px"></form><script>
  const work = (take) => {
    const worker = new Worker(URL.createObjectURL(new Blob(["postMessage('done')"])))
    worker.onmessage = ({ data }) => take(data)
  }
  const submitted = new Promise((resolve) => addEventListener("submit", (event) => {
    event.preventDefault()
    resolve([event.isTrusted, event.target.city.value])
  }))
</script>`

beforeAll(async () => {
  process.env.HOME = path.join(folder, "home")
  process.env.XDG_CONFIG_HOME = path.join(folder, "home/.config")
  mkdirSync(path.join(folder, "page"))
  writeFileSync(path.join(folder, "page/index.html"), PAGE)
  writeFileSync(letter, "Dear Ada")
  shell = createShell({
    pageFolder: path.join(folder, "page"),
    pageScript: await bundlePageScript(),
    headless: true,
    fullPace: true,
    exit: () => {
      hasExited = true
    },
  })
  const { bridge, schemes, life } = shell
  life.setName("Pelmora")
  bridge.fact("platform", () => "test")
  bridge.handle("library.read", ([id]) => {
    if (id === "long") return "é".repeat(2 ** 21)
    if (id === "missing") throw new Error("No such document.")
    return `This is ${id}.`
  })
  bridge.handle("library.save", ([, html]) => (html as string).replaceAll("\ufffd", "").length)
  bridge.handle("appProfile", () => "profile")
  let stopTool: (answer: string) => void = () => {}
  bridge.handle("invokeTool", () => new Promise((resolve) => (stopTool = resolve)))
  bridge.listen("stopTools", () => stopTool("stopped"))
  bridge.listen("terminal.write", ([, text]) => heard.push(text))
  bridge.listen("terminal.resize", ([, count]) => {
    for (let length = 1; length < 4; length++) bridge.push("terminal.onData", "t", "x".repeat(length))
    bridge.push("terminal.onData", "t", "y".repeat(count as number))
    bridge.push("terminal.onData", "t", "end")
  })
  schemes.declare([
    { scheme: "pmr-doc", standard: true },
    { scheme: "pmr-media", standard: true },
  ])
  schemes.handle("pmr-doc", answerDocument)
  schemes.handle("pmr-media", answerSound)
  window = await shell.windows.create({
    width: 1320,
    height: 860,
    minWidth: 720,
    minHeight: 480,
    show: false,
    background: "#0B0C10",
    title: "Pelmora",
    icon: path.join(shell.paths.app(), "build/icon.png"),
    development: false,
    fullPace: true,
    openOutside: (url) => openedOutside.push(url),
  })
  await new Promise<void>((resolve) => window.onReadyToShow(resolve))
})

afterAll(async () => {
  if (!hasExited) await shell.life.quit()
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
})

describe("the main page", () => {
  const loadFrame = `{
    const frame = document.createElement("iframe")
    frame.sandbox = "allow-scripts"
    frame.src = "pmr-doc://library/Letter"
    document.body.append(frame)
    nextMessage()
  }`
  const playSound = `new Promise((resolve) => {
    const sound = document.createElement("audio")
    sound.src = "pmr-media://library/tone"
    sound.onerror = () => resolve(sound.error.message)
    sound.onseeked = () => resolve([Math.round(sound.duration), Math.round(sound.currentTime)])
    sound.onloadedmetadata = () => { sound.currentTime = 25 }
  })`
  const checks: readonly (readonly [name: string, code: string, expected: unknown])[] = [
    ["it owns the whole window", "navigator.windowControlsOverlay.visible", true],
    ["a fact is there at once", "pmr.platform", "test"],
    ["what nobody answers is absent", "[pmr.library.list, pmr.git].every((member) => member === undefined)", true],
    ["a request is answered", `pmr.library.read("a letter")`, "This is a letter."],
    [
      "a failure keeps its own message",
      `pmr.library.read("missing").catch((error) => error.message)`,
      "No such document.",
    ],
    ["4 MB reach the page", `pmr.library.read("long").then((text) => text === "é".repeat(2 ** 21))`, true],
    ["4 MB reach the host", `pmr.library.save({}, "é" + "🌱".repeat(2 ** 20))`, 2 ** 21 + 1],
    [
      "a short message passes a long one, but none of its own group",
      `{
      const order = []
      const long = pmr.library.save({}, "é".repeat(2 ** 22)).then(() => order.push("long"))
      const next = pmr.library.read("next").then(() => order.push("next"))
      const other = pmr.appProfile().then(() => order.push("other"))
      Promise.all([long, next, other]).then(() => order)
    }`,
      ["other", "long", "next"],
    ],
    [
      "a stop finds the tool call that it was sent after",
      `{
      const call = pmr.invokeTool("write_file", { content: "é".repeat(2 ** 20) })
      pmr.stopTools("chat")
      call
    }`,
      "stopped",
    ],
    [
      "pushes keep their order around a long one",
      "pmr.terminal.resize('t', 3e6, 0), until(() => received.length === 5).then(() => received)",
      [1, 2, 3, 3e6, 3],
    ],
    ["a document has no origin and no way to the host", loadFrame, ["Welcome", "null", ...Array(3).fill("undefined")]],
    ["a sound is played from any place", playSound, [30, 25]],
    [
      "a foreign address is refused",
      `fetch("https://example.org/").catch((error) => error.message)`,
      "Failed to fetch",
    ],
    [
      "a worker runs",
      `new Promise((resolve) => {
      const worker = new Worker(URL.createObjectURL(new Blob(["postMessage('done')"])))
      worker.onmessage = ({ data }) => resolve(data)
    })`,
      "done",
    ],
    ["what is not there is not found", `fetch("/shell/piece/none").then((answer) => answer.status)`, 404],
  ]
  for (const [name, code, expected] of checks) {
    test(name, async () => assert.deepEqual(await window.evaluate(code), expected))
  }

  test("media come in pieces", () => {
    assert.isAbove(ranges.length, 1)
  })

  test("a dropped file has a path", async () => {
    const data = { items: [], files: [letter], dragOperationsMask: 1 }
    for (const type of ["dragEnter", "dragOver", "drop"] as const) {
      await shell.devtools("Input.dispatchDragEvent", { type, x: 100, y: 100, data })
    }
    assert.deepEqual(await window.evaluate("dropped"), ["letter.txt", letter])
  })

  test("text that comes with a picture is pasted all the same", async () => {
    const picture = "new Promise((resolve) => document.createElement('canvas').toBlob(resolve))"
    const item = `{ "text/plain": new Blob(["42"], { type: "text/plain" }), "image/png": ${picture} }`
    await window.evaluate(`note.focus(), navigator.clipboard.write([new ClipboardItem(${item})])`)
    await shell.devtools("Input.dispatchKeyEvent", { type: "keyDown", key: "v", modifiers: 2, commands: ["paste"] })
    await until(async () => (await window.evaluate("note.value")) === "42")
  })

  test("web addresses open outside, and the page stays", async () => {
    const place = { x: 50, y: 430, button: "left", clickCount: 1 } as const
    await shell.devtools("Input.dispatchMouseEvent", { type: "mousePressed", ...place })
    await shell.devtools("Input.dispatchMouseEvent", { type: "mouseReleased", ...place })
    await window.evaluate(`void open("https://example.org/opened")`)
    await window.evaluate(`location.href = "https://example.org/gone", undefined`)
    await until(() => openedOutside.length === 3)
    assert.deepEqual(
      openedOutside,
      ["news", "opened", "gone"].map((name) => `https://example.org/${name}`),
    )
    assert.equal(await window.evaluate("document.title"), "Pelmora")
  })

  test("a key of the application reloads the page, which says its last word", async () => {
    const before = window.page
    await shell.devtools("Input.dispatchKeyEvent", { type: "keyDown", key: "F5" })
    await until(() => window.page !== null && window.page !== before)
    assert.isTrue(before?.gone)
    await until(() => heard.length > 0)
    assert.deepEqual(heard, ["goodbye"])
    await until(async () => (await window.evaluate("document.readyState")) === "complete")
  })
})

describe("the main window", () => {
  test("keeps its place, its smallest size and its state", async () => {
    const changes: boolean[] = []
    window.onMaximizedChanged((on) => changes.push(on))
    await window.setBounds({ x: 40, y: 30, width: 900, height: 700 })
    assert.deepEqual(await window.bounds(), { x: 40, y: 30, width: 900, height: 700 })
    await window.maximize()
    assert.isTrue(await window.isMaximized())
    await until(() => changes.length === 1)
    await window.minimize()
    await window.restore()
    await until(() => changes.length === 2)
    assert.deepEqual(changes, [true, false])
    assert.deepEqual(await shell.displays.primaryWorkArea(), { x: 0, y: 0, width: 1600, height: 1000 })
  })
})

describe("a hidden document page", () => {
  let page: HiddenPage
  const lines: string[] = []

  beforeAll(async () => {
    page = await shell.hidden.open({ kind: "document", width: 1280, height: 800, background: "#0B0D10" })
    page.onConsole((level, text) => lines.push(`${level}: ${text}`))
  })

  test("shows private addresses and nothing else", async () => {
    const status: number[] = []
    page.onStatus((code) => status.push(code))
    await page.load("pmr-doc://library/form", 60_000)
    assert.deepEqual(await page.evaluate("[typeof pmr, document.title]"), ["undefined", "Form"])
    await page.load("pmr-doc://library/nothing", 60_000)
    assert.deepEqual(status, [200, 404])
    const failure = await page.load("https://example.org/", 5000).catch((error: Error) => error.message)
    assert.equal(failure, "ERR_BLOCKED_BY_CLIENT (-20) loading https://example.org/")
  })

  test("runs the workers of a document", async () => {
    await page.load("pmr-doc://library/form", 60_000)
    const worker = `new Worker(URL.createObjectURL(new Blob(["postMessage('works')"])))`
    const said = await page.evaluate(`new Promise((resolve) => { ${worker}.onmessage = ({ data }) => resolve(data) })`)
    assert.equal(said, "works")
  })

  test("takes input that it cannot tell from a user's", async () => {
    await page.load("pmr-doc://library/form", 60_000)
    for (const type of ["move", "down", "up"] as const) await page.mouse({ type, x: 100, y: 50 })
    for (const key of "Oslo") {
      for (const type of ["down", "char", "up"] as const) await page.key({ type, key })
    }
    for (const type of ["down", "up"] as const) await page.key({ type, key: "Enter" })
    assert.deepEqual(await page.evaluate("submitted"), [true, "Oslo"])
  })

  test("has its picture taken in any size", async () => {
    const { png, ...picture } = await page.capture({ width: 760, height: 475 })
    assert.deepEqual(picture, { empty: false, width: 760, height: 475 })
    assert.equal(Buffer.from(png).toString("latin1", 1, 4), "PNG")
  })

  test("tells what goes wrong in it, and can be taken away from a loop", async () => {
    lines.length = 0
    await page.evaluate(`void setTimeout(() => { console.error("first", 1); throw new Error("second") })`)
    await until(() => lines.length >= 2)
    assert.equal(lines[0], "error: first 1")
    assert.match(lines[1] ?? "", /^error: Uncaught Error: second/)
    const failure = await page.evaluate("for (;;) {}", { timeoutMs: 300 }).catch((error: Error) => error.message)
    assert.equal(failure, "the page did not respond in time")
    assert.equal(await page.evaluate("new Promise((resolve) => { work((data) => resolve(data)) })"), "done")
    void page.evaluate("for (;;) {}").catch(() => {})
    await page.destroy()
    assert.isTrue(page.destroyed)
  })
})

describe("a page of the agent's browser", () => {
  let server: Server
  let site: string
  let page: HiddenPage
  const asked: string[] = []

  beforeAll(async () => {
    server = createServer(({ url }, response) => {
      if (url === "/away") response.writeHead(302, { Location: "http://refused.localhost/" }).end()
      else if (url === "/locked") response.writeHead(401, { "WWW-Authenticate": "Basic" }).end("Locked")
      else response.writeHead(200, { "Content-Type": "text/html" }).end(`<title>${url}</title><body>`)
    })
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve))
    site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    const partition = shell.hidden.partition("agent", (url) => {
      asked.push(url)
      return url.startsWith(site)
    })
    page = await shell.hidden.open({ kind: "web", partition, width: 1280, height: 800 })
  })
  afterAll(() => void server.close())

  const load = (url: string) =>
    page.load(url, 5000).then(
      () => page.evaluate("document.title"),
      (error: Error) => error.message,
    )

  test("reaches what its rule allows", async () => {
    assert.isFalse(await page.canGoBack())
    assert.equal(await load(`${site}/one`), "/one")
    assert.equal(await load(`${site}/two`), "/two")
    assert.equal(await load(`${site}/locked`), "")
    assert.equal(await load(`${site}/away`), `ERR_BLOCKED_BY_CLIENT (-20) loading ${site}/away`)
    assert.equal(await load("http://127.0.0.1:1/"), "ERR_BLOCKED_BY_CLIENT (-20) loading http://127.0.0.1:1/")
    assert.equal(await load("pmr-doc://library/form"), "ERR_BLOCKED_BY_CLIENT (-20) loading pmr-doc://library/form")
  })

  test("goes back and forth", async () => {
    await load(`${site}/one`)
    await load(`${site}/two`)
    assert.isTrue(await page.canGoBack())
    await page.goBack()
    await until(async () => (await page.evaluate("document.title")) === "/one")
    assert.isTrue(await page.canGoForward())
  })

  test("stays where it is when it may not go on, and opens no windows", async () => {
    await load(`${site}/one`)
    await page.evaluate(`location.href = "http://refused.localhost/", undefined`)
    assert.equal(await page.evaluate(`open("${site}/window"), confirm("Go on?")`), false)
    const socket = `new Promise((resolve) => { new WebSocket("wss://refused.example/").onerror = () => resolve("refused") })`
    assert.equal(await page.evaluate(socket), "refused")
    assert.include(asked, "https://refused.example/")
    assert.equal(await page.evaluate("document.title"), "/one")
  })
})

test("everything ends in order, and nothing lies outside the application's folder", async () => {
  const steps: string[] = []
  shell.life.onAllWindowsClosed(() => steps.push("closed"))
  shell.life.onBeforeQuit(() => steps.push("before quit"))
  shell.life.onWillQuit(() => steps.push("will quit"))
  heard.length = 0
  assert.isTrue(await shell.life.quit())
  assert.deepEqual(heard, ["goodbye"])
  assert.deepEqual(steps, ["closed", "before quit", "will quit"])
  assert.isTrue(hasExited)
  assert.deepEqual(readdirSync(path.join(folder, "home")), [".config"])
  assert.deepEqual(readdirSync(path.join(folder, "home/.config")), ["Pelmora"])
  assert.isFalse(existsSync(path.join(folder, "home/.config/Pelmora/hidden-browser")))
  if (process.platform === "linux") await until(() => processesNaming(folder).length === 0)
})

function answerDocument({ url }: SchemeRequest): SchemeAnswer {
  if (url === "pmr-doc://lib/greeting.js") {
    return {
      status: 200,
      headers: { "Content-Type": "text/javascript", "Access-Control-Allow-Origin": "*" },
      body: `export const greeting = "Welcome"`,
    }
  }
  if (url === "pmr-doc://library/form") return { status: 200, headers: { "Content-Type": "text/html" }, body: FORM }
  if (url !== "pmr-doc://library/Letter") return { status: 404, body: "Not found" }
  const policy = "default-src 'none'; script-src 'unsafe-inline' pmr-doc:"
  return { status: 200, headers: { "Content-Type": "text/html", "Content-Security-Policy": policy }, body: DOCUMENT }
}

/** 30 seconds of silence, 2.4 MB. */
function answerSound({ headers }: SchemeRequest): SchemeAnswer {
  const samples = Buffer.alloc(30 * 80_000, 128)
  const head = Buffer.alloc(44)
  head.write("RIFF")
  head.writeUInt32LE(36 + samples.length, 4)
  head.write("WAVEfmt ", 8)
  head.writeUInt32LE(16, 16)
  head.writeUInt16LE(1, 20)
  head.writeUInt16LE(1, 22)
  head.writeUInt32LE(80_000, 24)
  head.writeUInt32LE(80_000, 28)
  head.writeUInt16LE(1, 32)
  head.writeUInt16LE(8, 34)
  head.write("data", 36)
  head.writeUInt32LE(samples.length, 40)
  const file = Buffer.concat([head, samples])
  const start = Number(/^bytes=(\d+)-/.exec(headers.range ?? "")?.[1])
  ranges.push(headers.range ?? "")
  const range = { "Content-Range": `bytes ${start}-${file.length - 1}/${file.length}`, "Accept-Ranges": "bytes" }
  return { status: 206, headers: { "Content-Type": "audio/wav", ...range }, body: file.subarray(start) }
}

function processesNaming(text: string): string[] {
  return readdirSync("/proc").filter((id) => {
    try {
      return /^\d+$/.test(id) && readFileSync(`/proc/${id}/cmdline`, "utf8").includes(text)
    } catch {
      return false // it has just ended
    }
  })
}

async function until(isTrue: () => boolean | Promise<boolean>): Promise<void> {
  const end = Date.now() + 10_000
  while (!(await isTrue())) {
    if (Date.now() > end) throw new Error(`This has not become true: ${isTrue}`)
    await wait(10)
  }
}

async function bundlePageScript(): Promise<string> {
  const output = await build({
    configFile: false,
    logLevel: "error",
    build: {
      write: false,
      target: "chrome120",
      rolldownOptions: {
        input: fileURLToPath(new URL("page/pageScript.ts", import.meta.url)),
        output: { format: "iife" },
      },
    },
  })
  const [{ output: files }] = [output].flat() as [Rolldown.RolldownOutput]
  return files[0].code
}
