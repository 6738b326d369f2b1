import { assert, test } from "vitest"
import { type App, startApp, store } from "../app.ts"

const stop = (id: string) => ({ id, headline: `About ${id}`, story: `What a patent litigator does with ${id}.` })
const tour = ["sessions", "assistant", "library"].map(stop)

/** The box takes nothing while the welcome speaks. */
async function answer(app: App, text: string): Promise<void> {
  await app.click(".welcome-input textarea:enabled")
  await app.type(`${text}\n`)
}

test("a newcomer goes from the first start through the welcome and the tour to the first answer", async () => {
  const app = await startApp({
    script: [
      {
        when: { user: "ocean" },
        steps: [
          { text: "Deep-sea teal it is. What should I call you?" },
          { call: "set_accent", args: { hex: "#12B5A6", name: "deep-sea teal" } },
        ],
      },
      { when: { tool: "now tinted" }, steps: [{ text: "And your name?" }] },
      { when: { user: "Ada" }, steps: [{ call: "set_name", args: { name: "Ada" } }] },
      { when: { tool: "addressed as" }, steps: [{ text: "Ada, what do you do for work?" }] },
      {
        when: { user: "litigator" },
        steps: [
          { text: "Let me show you around." },
          { call: "save_profile", args: { profession: "patent litigator", summary: "Argues about claims." } },
          { call: "show_tour", args: { stops: tour } },
          { call: "finish_onboarding", args: { closing: "Keep the teal." } },
        ],
      },
      { steps: [{ text: "First answer." }] },
    ],
  })
  const view = () => app.page<string>(`${store}.nav + ${store}.ui.assistantOpen`)
  try {
    await app.click("Let’s begin")
    await answer(app, "like the ocean")
    await app.waitFor("And your name?")
    assert.equal(await app.page(`${store}.settings.accent`), "#12B5A6")
    await answer(app, "Ada")
    await app.waitFor("Ada, what do you do for work?")
    await answer(app, "patent litigator")

    await app.waitFor("About sessions")
    assert.equal(await view(), "sessionsfalse")
    await app.click("Next")
    await app.waitFor("About assistant")
    assert.equal(await view(), "sessionstrue")
    await app.click("Next")
    await app.waitFor("About library")
    assert.equal(await view(), "libraryfalse")
    await app.click("Previous stop")
    await app.click("Next")
    await app.click("Finish — keep all this")

    await app.waitFor("Keep the teal.")
    await app.waitFor("Create your account")
    await app.click("you@example.com")
    await app.type("ada@example.org")
    await app.click("Password")
    await app.type("correct horse 1\n")
    await app.waitUntil(`${store}.auth.status === "signedIn" && !${store}.introActive`)
    await app.waitUntil(`document.activeElement.matches("[aria-label=Library]")`)

    await app.press("Control+1")
    await app.press("Control+n")
    await app.click(".composer textarea")
    await app.type("First question\n")
    await app.waitFor("First answer.")
    const requests = (await app.modelRequests()).map(({ body }) => JSON.stringify(body))
    const ofAgent = requests.find((request) => request.includes("First question") && request.includes("ask_user"))
    assert.include(ofAgent, "Ada", "the agent knows the name")

    // The tour of a replay waits until there is room for it.
    await app.setModelScript([
      { steps: [{ call: "show_tour", args: { stops: tour } }] },
      { steps: [{ text: "Come." }] },
    ])
    await app.resize(390, 844)
    await app.page(`${store}.beginIntro()`)
    await app.click("Let’s begin")
    await answer(app, "Just the tour")
    await app.waitFor("[data-layout=phone]")
    await app.resize(1280, 800)
    await app.waitFor("About sessions")
    await app.click("Skip tour")
    await app.waitUntil(`!${store}.introActive`)

    // It is over for good: whoever has not asked to stay signed in gets the plain sign-in the next time.
    await app.restart()
    await app.waitFor("Welcome back")
    assert.isEmpty(await app.errors())
  } finally {
    await app.close()
  }
})

test("without a model the welcome goes on from fixed texts", async () => {
  const app = await startApp({ env: { PMR_MODEL_SCRIPT: "" } })
  try {
    await app.click("Let’s begin")
    await answer(app, "a forest in May")
    await app.waitFor("Your name — or whatever you like being called…")
    assert.equal(await app.page(`${store}.settings.accent`), "#34D399")
    assert.isEmpty(await app.errors())
  } finally {
    await app.close()
  }
})

test("a model that only talks leads to the tour all the same, and what it was told counts", async () => {
  const replies = { teal: "Teal, lovely. Your name?", Ada: "Hello Ada. Your work?", baker: "I will open it for you." }
  const app = await startApp({
    script: Object.entries(replies).map(([user, text]) => ({ when: { user }, steps: [{ text }] })),
  })
  try {
    await app.click("Let’s begin")
    await answer(app, "teal")
    await app.waitFor(replies.teal)
    await answer(app, "I am Ada")
    await app.waitFor(replies.Ada)
    await answer(app, "baker")
    await app.waitFor("Where the work happens")
    assert.deepInclude(await app.page<object>(`${store}.settings`), { accent: "#2DD4BF", preferredName: "Ada" })
    assert.isEmpty(await app.errors())
  } finally {
    await app.close()
  }
})
