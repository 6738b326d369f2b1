import { strFromU8, unzipSync } from "fflate"
import { afterEach, assert, test, vi } from "vitest"
import { downloadDocAs } from "./downloadDocAs.ts"

afterEach(() => vi.restoreAllMocks())

async function download(...args: Parameters<typeof downloadDocAs>) {
  const addressOf = vi.spyOn(URL, "createObjectURL").mockReturnValue("blob:file")
  const click = vi.spyOn(HTMLAnchorElement.prototype, "click").mockImplementation(() => {})
  await downloadDocAs(...args)
  const name = (click.mock.contexts.at(-1) as HTMLAnchorElement).download
  return { name, bytes: new Uint8Array(await (addressOf.mock.lastCall![0] as Blob).arrayBuffer()) }
}

test("a text is saved as it is, under a name that any system takes", async () => {
  const { name, bytes } = await download("Q3: plan/budget?", "markdown", "# Plän", "source")
  assert.deepEqual([name, strFromU8(bytes)], ["Q3- plan-budget-.md", "# Plän"])
})

test("Markdown becomes Word's own headings, lists, tables and links", async () => {
  const markdown = "## Fees\n1. **Pay** `now`, [here](https://example.org)\n\n| *Item* |\n|---|\n| Berth |\n```\n# code"
  const { name, bytes } = await download("Terms", "markdown", markdown, "docx")
  assert.equal(name, "Terms.docx")
  const xml = strFromU8(unzipSync(bytes)["word/document.xml"]!)
  const texts = [...xml.matchAll(/<w:t[ >][^<]*?>?([^<>]*)<\/w:t>/g)].map(([, text]) => text)
  assert.deepEqual(texts, ["Terms", "Fees", "Pay", " ", "now", ", ", "here", "Item", "Berth", "# code"])
  assert.match(xml, /"Title".*"Heading2".*<w:numPr>.*<w:b\/>.*Consolas.*<w:hyperlink.*<w:tbl>.*F3F4F6/s)
})

test("a Hebrew document runs from right to left in Word", async () => {
  const { bytes } = await download(
    "מדריך",
    "markdown",
    "שלום לכל העולם **World**\n- Excel\n\nPlain.\n|א|\n|---|\n|1|",
    "docx",
  )
  const xml = strFromU8(unzipSync(bytes)["word/document.xml"]!)
  const paragraphs = xml.match(/<w:p>.*?<\/w:p>/gs) ?? []
  assert.deepEqual(
    paragraphs.map((one) => [one.includes("<w:bidi/>"), one.match(/<w:rtl\/>/g)?.length ?? 0]),
    [
      [true, 1],
      [true, 1],
      [true, 0],
      [false, 0],
      [true, 1],
      [true, 1],
    ],
  )
  assert.include(xml, "<w:bidiVisual/>")
})
