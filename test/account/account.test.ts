import { assert, test, vi } from "vitest"
import { codeOf } from "../accountServer/authenticator.ts"
import { openServer } from "../accountServer/people.ts"
import { type App, startApp, store } from "../app.ts"

const PASSWORD = "correct horse 1"

async function signIn(app: App, email: string): Promise<void> {
  await app.click("input[type=email]")
  await app.type(email)
  await app.click("input[type=password]")
  await app.type(`${PASSWORD}\n`)
}

const email = `${store}.account?.email`

test("a person signs up, asks to stay signed in, adds a second step, and comes in through the browser", async () => {
  let now = Date.now()
  const server = await openServer({ now: () => now, signInAs: "grace@example.org" })
  const app = await startApp({ env: { PMR_API_BASE: server.base } })
  try {
    await app.click("I already have an account")
    await app.click("Sign up")
    await app.click("Keep me signed in")
    await signIn(app, "ada@example.org")
    await app.waitUntil(`${email} === "ada@example.org"`)
    await app.click("I’ll look around first")
    await app.restart()
    assert.equal(await app.page(email), "ada@example.org")

    await app.click("Account ada@example.org, connected")
    await app.click(".settings-rail .row:nth-of-type(2)")
    await app.click("Enable")
    const key = await app.waitUntil<string>(`document.querySelector("code.key")?.textContent`)
    await app.click("Code")
    await app.type(`${codeOf(key, now)}\n`)
    await app.click("I saved them")
    await app.waitFor("On — sign-in asks for a 6-digit code. 10 recovery codes left.")
    await app.click("Sign out")

    await signIn(app, "ada@example.org")
    await app.waitFor("Two-step verification")
    await app.type("000000\n")
    await app.waitFor("[role=alert]")
    assert.isUndefined(await app.page(email))
    now += 30_000
    await app.press("Control+A")
    await app.type(`${codeOf(key, now)}\n`)
    await app.waitUntil(`${email} === "ada@example.org"`)
    await app.page(`${store}.signOut()`)

    const comeThroughBrowser = async (road: string) => {
      const { length } = await app.opened()
      await app.click(road)
      const address = await vi.waitUntil(async () => (await app.opened())[length], { timeout: 10_000 })
      assert.include(await (await fetch(address)).text(), "You’re signed in")
      await app.waitUntil(`${email} === "grace@example.org"`)
      await app.page(`${store}.signOut()`)
    }
    await comeThroughBrowser("Continue with Google")
    await app.click("Use single sign-on (SSO)")
    await app.type("grace@example.org")
    await comeThroughBrowser("Continue with SSO")
    assert.deepEqual(await app.errors(), [])
  } finally {
    await app.close()
  }
})
