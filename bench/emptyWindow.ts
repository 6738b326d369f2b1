import { spawn } from "node:child_process"
import { once } from "node:events"
import { mkdirSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { Readable, Writable } from "node:stream"

// Kept between the rounds: the first start of a browser is always slow.
const profile = join(tmpdir(), `pelmora-empty-window-${process.pid}`)

/** How long the same browser takes to show an application window with nothing in it, in milliseconds. */
export async function openEmptyWindow(): Promise<number> {
  mkdirSync(profile, { recursive: true })
  const start = performance.now()
  const browser = spawn(
    process.env.PMR_BROWSER ?? "chromium",
    [
      "--headless=new",
      "--remote-debugging-pipe",
      `--user-data-dir=${profile}`,
      "--no-first-run",
      "--no-default-browser-check",
      "--disable-background-networking",
      "--disable-component-update",
      "--disable-sync",
      "--password-store=basic",
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
      "--app=data:text/html,<title>empty</title>",
    ],
    { stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"] },
  )
  const toBrowser = browser.stdio[3] as Writable
  const fromBrowser = browser.stdio[4] as Readable
  const send = (message: object) => toBrowser.write(`${JSON.stringify(message)}\0`)

  // Attaching to the page and asking for a drawn frame says when there is something to see.
  send({
    id: 1,
    method: "Target.setAutoAttach",
    params: { autoAttach: true, waitForDebuggerOnStart: false, flatten: true },
  })
  let text = ""
  for await (const data of fromBrowser) {
    text += data
    const messages = text.split("\0")
    text = messages.pop() ?? ""
    for (const message of messages.map((entry) => JSON.parse(entry))) {
      if (message.method === "Target.attachedToTarget" && message.params.targetInfo.type === "page") {
        const expression = "new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))"
        const params = { expression, awaitPromise: true }
        send({ id: 2, method: "Runtime.evaluate", params, sessionId: message.params.sessionId })
      }
      if (message.id === 2) {
        const elapsed = performance.now() - start
        send({ id: 3, method: "Browser.close" })
        await once(browser, "exit")
        return elapsed
      }
    }
  }
  throw new Error("The browser ended before it showed a window.")
}
