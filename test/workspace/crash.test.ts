import { setTimeout as wait } from "node:timers/promises"
import { test } from "vitest"
import { startApp } from "../app.ts"

test("smoke", async () => {
  const app = await startApp()
  try {
    await app.page(`void (window.__p = __pmrStore.getState().signIn("ada@example.org", "correct horse 1", "signup").then((x) => { window.__r = x }, (e) => { window.__r = String(e) }))`)
    for (let i = 0; i < 10; i++) {
      await wait(200)
      console.log(i, await app.page(`JSON.stringify([window.__r ?? null, __pmrStore.getState().auth, performance.timeOrigin])`))
    }
    console.log(app.output)
  } finally { await app.close() }
})
