// Judges whether the agent presses what it has read, on pages that change: `node tools/judgePressing.mjs [--count 210]
// [--against folder]`. Each trial opens a page with a list, looks at it, lets it change, and presses what belongs to its
// third row. The page changes before the question to the user, or while they read it. Some rows show their buttons only under
// the mouse, which is moved there before the press. Prints how many presses arrived, were refused, and reached something
// else. The folder holds another built copy of the project.
import { createServer } from "node:http"
import { resolve } from "node:path"
import { pathToFileURL } from "node:url"
import { parseArgs } from "node:util"
import { buildAll } from "./build.mjs"
import { builds, draws, events, hasButtons, lists, pageOf, ways } from "./judgePressing/pages.mjs"
import { root } from "./root.mjs"

const PAGES_AT_ONCE = 3

const { values } = parseArgs({ options: { count: { type: "string", default: "210" }, against: { type: "string" } } })
const trials = choose(Number(values.count))
await buildAll()
for (const project of [values.against, root].filter(Boolean)) print(project, await judge(project))

/** Every event in every way equally often, the rest mixed, and the same each time. */
function choose(count) {
  // Later steps of a call go by what the earlier ones have led to, and not by the question.
  const pairs = Object.keys(events)
    .flatMap((event) => ways.map((way) => ({ event, way })))
    .filter(({ event, way }) => event !== "two in one call" || way !== "question")
  let chance = 1
  const pick = (some) => {
    chance = (chance * 48_271) % 2_147_483_647
    return some[chance % some.length]
  }
  return Array.from({ length: count }, (_, n) => {
    const { event, way } = pairs[n % pairs.length]
    const [list, build, draw] = [Object.keys(lists), Object.keys(builds), draws].map(pick)
    const round = Math.floor(n / pairs.length)
    const isLate = way === "question" || round % 2 === 1
    // After a hover a name means what is there then.
    const isMeantNow = way === "question" && events[event] !== "still"
    const isUnderMouse = round % 3 === 2 && hasButtons(build) && event !== "two in one call" && !isMeantNow
    return { id: `t${n}`, event, way, list, build, draw, isLate, isUnderMouse }
  })
}

async function judge(project) {
  const { startApp } = await import(pathToFileURL(resolve(project, "dist/test/app.js")).href)
  const pressed = new Map()
  const waiting = new Map()
  const server = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url, "http://localhost")
    const [id, name] = [...searchParams][0] ?? []
    const end = (body = "") => response.writeHead(200, { "content-type": "text/html; charset=utf-8" }).end(body)
    if (pathname === "/change") return waiting.set(id, end)
    if (pathname === "/changed") waiting.get(`${id} changed`)()
    if (pathname === "/pressed") pressed.set(id, [...(pressed.get(id) ?? []), name])
    const trial = trials.find((one) => `/${one.id}` === pathname)
    return end(trial ? pageOf(trial) : "")
  })
  await new Promise((done) => server.listen(0, "127.0.0.1", done))
  const address = `http://127.0.0.1:${server.address().port}`
  const app = await startApp()

  async function run(trial, chat) {
    const { id, event, way, list, isLate, isUnderMouse } = trial
    const { names } = lists[list]
    const rows = event === "two in one call" ? [1, 3] : [2]
    const hovers = isUnderMouse ? [{ type: "hover", selector: `#list > :nth-child(${rows[0] + 1})` }] : []
    const opened = await app.bridge("browser.open", chat, { url: `${address}/${id}`, marks: true })
    const { marks } = isUnderMouse ? await app.bridge("browser.act", chat, { actions: hovers, marks: true }) : opened
    const { elements } = await app.bridge("browser.read", chat, { mode: "elements" })
    const clicks = rows.map((row) => {
      // The last control of the row.
      const at = (isUnderMouse ? marks.length : ((row + 1) * marks.length) / names.length) - 1
      const { n: mark, x, y } = marks[at]
      const own = `#list > :nth-child(${row + 1})${marks[at].tag === "button" ? " button:last-of-type" : ""}`
      const { selector } = elements[at]
      return {
        type: "click",
        ...{ mark: { mark }, place: { x, y }, selector: { selector }, question: { selector: own } }[way],
      }
    })
    const presses = event === "pressed twice" ? [...clicks, { type: "wait", ms: 600 }, ...clicks] : clicks
    const actions = [...hovers, ...presses]
    const ask = () => app.bridge("browser.resolve", chat, { actions })
    if (isLate) await ask()
    const changed = new Promise((done) => waiting.set(`${id} changed`, done))
    waiting.get(id)()
    await changed
    if (!isLate) await ask()
    const { results } = await app.bridge("browser.act", chat, { actions })
    await new Promise((done) => setTimeout(done, 100))
    const reached = pressed.get(id) ?? []
    const meant = events[event] === "gone" ? [] : rows.map((row) => names[row])
    const isWrong = reached.some((name) => !meant.includes(name))
    const verdict = isWrong
      ? "wrong"
      : reached.length === presses.length - (event === "pressed twice")
        ? "right"
        : "refused"
    return { ...trial, verdict, reached, error: results.find(({ error }) => error)?.error }
  }

  const judged = []
  const left = [...trials]
  const runNext = async (chat) => {
    for (let trial = left.shift(); trial; trial = left.shift()) judged.push(await run(trial, chat))
  }
  try {
    await Promise.all(Array.from({ length: PAGES_AT_ONCE }, (_, n) => runNext(`chat${n}`)))
  } finally {
    await app.close()
    server.close()
    server.closeAllConnections()
  }
  return judged
}

function print(project, judged) {
  const row = (name, cells) => console.log(name.padEnd(20) + cells.map((cell) => cell.padEnd(30)).join(""))
  console.log(`\n${project}`)
  row("", ways)
  for (const event of Object.keys(events)) {
    const cellOf = (way) => {
      const those = judged.filter((one) => one.event === event && one.way === way)
      const count = (verdict) => those.filter((one) => one.verdict === verdict).length
      return those.length > 0
        ? ["right", "refused", "wrong"].map((verdict) => `${count(verdict)} ${verdict}`).join(", ")
        : ""
    }
    row(event, ways.map(cellOf))
  }
  const list = (name, some) => {
    console.log(`\n${name}: ${some.length} of ${judged.length}`)
    for (const { event, isLate, isUnderMouse, way, list, build, draw, reached, error = "" } of some) {
      const page = `${list} as ${build}, ${draw}${isUnderMouse ? ", buttons under the mouse" : ""}`
      console.log(
        `  ${event}${isLate ? " during the question" : ""}, by ${way}, ${page}; pressed ${reached.join(", ") || "nothing"}; ${error}`,
      )
    }
  }
  list(
    "Reached something else",
    judged.filter(({ verdict }) => verdict === "wrong"),
  )
  list(
    "Refused though it was there",
    judged.filter(({ event, verdict }) => verdict === "refused" && events[event] !== "gone"),
  )
}
