import { rmSync } from "node:fs"
import { afterAll, assert, beforeAll, test } from "vitest"
import { type RunningServer, startServer } from "../../server/startServer.ts"
import { type App, startApp, store } from "../app.ts"
import { makeFolders } from "../driver/folders.ts"

const folders = makeFolders({})
const heading = `document.querySelector("[aria-label='Welcome heading']")`

let server: RunningServer | undefined
let ada: App
let bob: App

async function startPerson(email: string): Promise<App> {
  const app = await startApp({ env: { PMR_API_BASE: server!.base } })
  await app.signUp(email)
  await app.page(`${store}.openTeamSettings()`)
  return app
}

async function choose(app: App, field: string, option: string): Promise<void> {
  await app.click(`[aria-label^='${field}']`)
  // The page may show the same word elsewhere.
  await app.waitFor("[role=option]")
  await app.click(option)
}

beforeAll(async () => {
  server = await startServer({
    folder: folders.userData,
    port: 0,
    script: [
      ...["Solos", "Breaks"].flatMap((title) => [
        { when: { tool: title }, steps: [{ text: `${title}: kept.` }] },
        {
          when: { user: title },
          steps: [{ call: "brain_save", args: { title, content: "One each.", kind: "policy", status: "active" } }],
        },
      ]),
      { repeat: true, steps: [{ text: "Hello." }] },
    ],
  })
  ada = await startPerson("ada@example.org")
  bob = await startPerson("bob@example.org")
})
afterAll(async () => {
  await bob?.close()
  await ada?.close()
  await server?.close()
  rmSync(folders.all, { recursive: true, force: true })
})

test("a team gets a welcome, and an app that cannot be shared is refused", async () => {
  await ada.click("Team name")
  await ada.type("Choir\n")
  await ada.click("Welcome heading")
  await ada.type("Sing with us")
  await ada.click("Search apps")
  await ada.type("slack")
  await ada.click(".app-search .item")
  await choose(ada, "Access to", "Share mine")
  await ada.click(".setup-editor [type=submit]")
  await ada.waitFor("Not saved: this server cannot sign others in through your account. Choose “Ask each member”.")
  await choose(ada, "Access to", "Ask each member")
  await ada.click(".setup-editor [type=submit]")
  await ada.waitFor("Saved.")
})

test("a newcomer meets the team's welcome, then the application's own", async () => {
  await ada.click("Generate invite link")
  const code = await ada.waitUntil<string>(`pmr.api("orgJoinLink", ${store}.orgs[0].id).then(({ data }) => data.code)`)
  await bob.click("Paste an invite link or code")
  await bob.type(`${code}\n`)
  await bob.waitFor("Sing with us")
  await bob.waitFor("Your apps")
  await bob.page(`${store}.patchSettings({ welcomeSeen: false, assistantsSetupSeen: true })`)
  await bob.click("Get started")
  await bob.click("I’ll look around first")
  await bob.waitUntil(`!document.querySelector(".first-run")`)
})

test("an admin gets what another one has saved with a refresh", async () => {
  await ada.click("Refresh")
  await choose(ada, "Role of bob", "Admin")
  await ada.waitFor("bob@example.org is now an admin.")
  await bob.click("Refresh")
  await bob.click("Welcome heading")
  await bob.type(" today")
  await bob.click(".setup-editor [type=submit]")
  await bob.waitFor("Saved.")
  await ada.click("Refresh")
  await ada.waitUntil(`${heading}.value === "Sing with us today"`)
})

test("who is no longer an admin sees that as soon as something is refused", async () => {
  await choose(ada, "Role of bob", "[role=option]:first-child")
  await ada.waitFor("bob@example.org is now a member.")
  await bob.click(".team-name .button")
  await bob.press("End")
  await bob.type(" of Bob\n")
  await bob.waitFor("Only the team's owner and admins can do that.")
  await bob.waitUntil(`!document.querySelector(".team-name")`)
})

test("requests are made for the team that was picked", async () => {
  await choose(bob, "Requests are made for", "[role=option]:last-child")
  await bob.click("Sessions")
  await bob.openChat()
  await bob.click(".composer textarea")
  await bob.type("Hi\n")
  await bob.waitFor("Hello.")
  const { headers } = server!.modelRequests.findLast(({ body }) => "tools" in body)!
  assert.equal(headers["x-org-id"], await bob.page(`${store}.orgs[0].id`))
})

test("the agent saves into the brain that the Memory page shows, whoever the requests are made for", async () => {
  const save = async (title: string) => {
    await bob.click("Sessions")
    await bob.click(".composer textarea")
    await bob.type(`${title}\n`)
    await bob.waitFor(`${title}: kept.`)
    await bob.page(`void ${store}.setNav("memory")`)
    await bob.click("Brain")
    await bob.waitUntil(`document.querySelector(".brain-list")?.textContent.includes("${title}")`)
  }
  await save("Solos")
  await choose(bob, "Workspace", "Choir")
  await save("Breaks")
  const { data } = await ada.bridge<{ data: { entries: { title: string }[] } }>("api", "brainList", {
    org_id: await ada.page(`${store}.orgs[0].id`),
  })
  assert.deepEqual(
    data.entries.map(({ title }) => title),
    ["Breaks"],
  )
  await bob.click("Sessions")
})

test("who is removed from that team goes on with their own account, and is told so", async () => {
  const team = await ada.page(`${store}.orgs[0].id`)
  const { data } = await ada.bridge<{ data: { code: string } }>("api", "orgJoinLink", team)
  await ada.bridge("api", "removeOrgMember", team, await bob.page(`${store}.account.id`))
  await bob.openChat()
  await bob.click(".composer textarea")
  await bob.type("Still there?\n")
  await bob.waitFor("The team “Choir” no longer takes your model requests.")
  await bob.waitFor("Hello.")
  assert.notProperty(server!.modelRequests.findLast(({ body }) => "tools" in body)!.headers, "x-org-id")
  await bob.page(`${store}.joinOrg("${data.code}")`)
})

test("an invitation is taken back, and the team is renamed and handed over", async () => {
  await ada.click(".team-invite [aria-label='E-mail address']")
  await ada.type("cleo@example.org\n")
  await ada.waitFor("Invite created for cleo@example.org")
  await ada.click(".people li:last-child .button:enabled")
  await ada.waitFor("Invite revoked.")
  await ada.waitUntil(`!document.body.innerText.includes("Invite created for")`)
  await ada.click(".team-name .button")
  await ada.press("End")
  await ada.type(" of the town\n")
  await ada.waitFor("Team renamed.")
  await ada.click("Make bob@example.org the owner")
  await ada.click("Transfer ownership")
  await ada.waitFor("Leave team")
  const { data } = await bob.bridge<{ data: unknown[] }>("api", "listOrgs")
  assert.deepInclude(data[0], { name: "Choir of the town", role: "owner" })
})

test("a server that is away takes no team away, and empties no brain", async () => {
  await server!.close()
  server = undefined
  await ada.click("Sessions")
  await ada.waitUntil(`!document.querySelector(".team-list")`)
  await ada.page(`${store}.openTeamSettings()`)
  await ada.waitFor("The people could not be loaded.")
  await ada.waitUntil(`${store}.orgsProblem`)
  await ada.waitFor(".team-list .item")
  await ada.page(`void ${store}.setNav("memory")`)
  await ada.click("Brain")
  await ada.waitFor("The brain could not be loaded")
  await ada.waitFor("[aria-label^='Workspace']")
  assert.deepEqual([await ada.errors(), await bob.errors()], [[], []])
})
