import { readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { afterAll, assert, beforeAll, test } from "vitest"
import type { CardPicture, LibraryEntry } from "../../common/records/library.ts"
import type { BrowserShot } from "../../common/records/tools.ts"
import { type App, startApp } from "../app.ts"
import { chartComponent, dashboard, report, scene } from "./samples.ts"

// The pictures beside this test were looked at. `PMR_NEW_PICTURES=1` takes them anew; look at them again then.
const takesNew = process.env.PMR_NEW_PICTURES === "1"
const WIDTH = 380
let app: App

beforeAll(async () => {
  app = await startApp()
})
afterAll(() => app?.close())

const agreement = readFileSync(new URL("../../host/pdf/fixtures/agreement.pdf", import.meta.url), "base64")
const documents = [
  ["dashboard", "html", dashboard],
  ["scene", "html", scene],
  ["report", "markdown", report],
  ["agreement", "pdf", `data:application/pdf;base64,${agreement}`],
] as const
for (const [name, kind, content] of documents) {
  test(`the ${name} is drawn on its card as it should be`, async () => {
    const { id } = await app.bridge<LibraryEntry>("library.save", { title: name, kind }, content)
    await inTime(() => app.bridge<CardPicture>("library.thumb", { id }))
    const [file] = readdirSync(join(app.userData, "library-thumbs")).filter((one) => one.startsWith(id))
    await compare(name, pictureUrl(join(app.userData, "library-thumbs", file!)))
  })
}

test("a React component is drawn with its libraries", async () => {
  const options = {
    kind: "react",
    source: chartComponent,
    data: { year: 2026, months: [12, 19, 8, 24, 30] },
    width: 760,
  }
  const captured = await inTime(() => app.bridge<BrowserShot>("captureArtifact", options))
  await compare("component", captured.ok ? captured.dataUrl : "")
})

/** A document has some seconds to be drawn. On a busy machine they can pass before its page has begun. */
async function inTime<Answer extends CardPicture | BrowserShot>(draw: () => Promise<Answer>): Promise<Answer> {
  const end = Date.now() + 90_000
  let answer = await draw()
  while (!answer.ok && /timed out/.test(answer.error) && Date.now() < end) answer = await draw()
  assert.isTrue(answer.ok, JSON.stringify(answer).slice(0, 200))
  return answer
}

/** How far the picture is from the one that was looked at: 0 for the same, about 1 for an empty page. */
async function compare(name: string, shown: string): Promise<void> {
  const file = fileURLToPath(new URL(`pictures/${name}.png`, import.meta.url))
  if (takesNew) {
    const small = await app.page<string>(`(${scaled})(${JSON.stringify(shown)}, ${WIDTH})`)
    writeFileSync(file, Buffer.from(small.split(",")[1] ?? "", "base64"))
  }
  const both = JSON.stringify([shown, pictureUrl(file)])
  const distance = await app.page<number>(`(${difference})(...${both})`)
  assert.isBelow(distance, 0.5, `compare it with pictures/${name}.png`)
}

const pictureUrl = (file: string) => `data:image/png;base64,${readFileSync(file, "base64")}`

// These two run in the page.
const scaled = `async (source, width) => {
  const image = new Image()
  image.src = source
  await image.decode()
  const canvas = document.createElement("canvas")
  canvas.width = width
  canvas.height = Math.round(width * image.height / image.width)
  canvas.getContext("2d").drawImage(image, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL()
}`
const difference = `async (...sources) => {
  const [a, b] = await Promise.all(sources.map(async (source) => {
    const image = new Image()
      image.src = source
    await image.decode()
    const context = new OffscreenCanvas(95, 60).getContext("2d")
    context.imageSmoothingQuality = "high"
    context.drawImage(image, 0, 0, 95, 60)
    return context.getImageData(0, 0, 95, 60).data.filter((_, index) => index % 4 < 3) // without the opacity
  }))
  const mean = b.reduce((sum, value) => sum + value, 0) / b.length
  const distance = a.reduce((sum, value, index) => sum + (value - b[index]) ** 2, 0)
  return Math.sqrt(distance / b.reduce((sum, value) => sum + (value - mean) ** 2, 0))
}`
