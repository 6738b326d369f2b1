import { assert, onTestFinished, test, vi } from "vitest"
import { type App, startApp, store } from "../app.ts"
import { codeOf } from "../parts/accountServer/authenticator.ts"
import { openServer } from "../parts/accountServer/people.ts"

const PASSWORD = "correct horse 1"

async function signIn(app: App, email: string): Promise<void> {
  await app.click("input[type=email]")
  await app.type(email)
  await app.click("input[type=password]")
  await app.type(`${PASSWORD}\n`)
}

const email = `${store}.account?.email`

test("a person signs up, asks to stay signed in, adds a second step, links an app, and comes in through the browser", async () => {
  let now = Date.now()
  const testApps = [{ id: "gmail", tools: [], triggers: [] }]
  const server = await openServer({ now: () => now, signInAs: "grace@example.org", testApps })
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

    await app.click("Connections")
    await app.click("Connect Gmail")
    const consent = await vi.waitUntil(async () => (await app.opened())[0], { timeout: 10_000 })
    await fetch(consent)
    await app.waitFor("Ready to use — @-mention it in any chat.")
    await app.waitFor("Account 1")
    await app.click(".settings-rail .row:nth-of-type(2)")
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

test("instructions reach the model, a time zone is found by its name, and the account is deleted", async () => {
  const app = await startApp({ script: [{ steps: [{ text: "Certainly." }] }] })
  onTestFinished(() => app.close())
  await app.signUp()
  await app.click("Settings")
  await app.click(".settings-rail .row:nth-of-type(6)")
  await app.click("When you cite a case, always include the docket number.")
  await app.click("Save instructions")
  await app.waitUntil(`${store}.account.customInstructions`)
  await app.page(`${store}.sendMessage("Hello", ${store}.createChat())`)
  await app.waitUntil(`JSON.stringify(${store}.chats).includes("Certainly.")`)
  assert.include(JSON.stringify(await app.modelRequests()), "include the docket number")

  await app.click("Settings")
  await app.click(".settings-rail .row:nth-of-type(2)")
  await app.click("Auto-detect")
  await app.click("Search time zones…")
  await app.type("new york")
  await app.click("America/New York")
  await app.waitUntil(`${store}.settings.automationTimezone === "America/New_York"`)

  await app.click("Delete account…")
  await app.click("Account password")
  await app.type("wrong\n")
  await app.waitFor("That password is not right.")
  await app.press("Control+A")
  await app.type(`${PASSWORD}\n`)
  await app.waitFor("Welcome back")
  await signIn(app, "ada@example.org")
  await app.waitFor("That email and password do not match.")
})

test("while the server is away a turn says so in plain words, and the sign-in screen keeps its links", async () => {
  const server = await openServer()
  const app = await startApp({ env: { PMR_API_BASE: server.base } })
  onTestFinished(() => app.close())
  await app.signUp()
  await server.close()
  const request = JSON.stringify({ model: "m", messages: [] })
  const error = await app.page(`new Promise((end) => pmr.aiStream(${request}, ({ error }) => error && end(error)))`)
  assert.equal(error, "Could not reach the server. Check your internet connection.")

  await app.page(`${store}.signOut()`)
  for (const link of ["Forgot password?", "Terms", "Privacy"]) await app.click(link)
  await vi.waitUntil(async () => (await app.opened()).length === 3, { timeout: 10_000 })
  assert.deepEqual(
    await app.opened(),
    ["/reset-password", "/terms", "/privacy"].map((path) => server.base + path),
  )
})
