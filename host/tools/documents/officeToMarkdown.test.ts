import { assert, test } from "vitest"
import { pack, writeZip } from "../../office/zip.ts"
import { slidesToMarkdown } from "./slidesToMarkdown.ts"
import { wordToMarkdown } from "./wordToMarkdown.ts"

const base = "http://schemas.openxmlformats.org"
const packageOf = (parts: Readonly<Record<string, string>>) =>
  writeZip(Object.entries(parts).map(([name, xml]) => pack(name, Buffer.from(xml))))
const relation = (kind: string, target: string) =>
  `<Relationships xmlns="${base}/package/2006/relationships"><Relationship Id="a" Type="${base}/officeDocument/2006/relationships/${kind}" Target="${target}"/></Relationships>`

test("tables of a presentation keep their columns, and raised and crossed-out words their looks", () => {
  const run = (text: string, looks = "") => `<a:r><a:rPr lang="en" ${looks}/><a:t>${text}</a:t></a:r>`
  const cells = (...texts: string[]) =>
    `<a:tr h="1">${texts.map((text) => `<a:tc><a:txBody><a:p>${text && run(text)}</a:p></a:txBody></a:tc>`).join("")}</a:tr>`
  const table = `<a:tbl><a:tblGrid>${"<a:gridCol/>".repeat(3)}</a:tblGrid>${cells("Drug", "1 mg", "5 mg")}${cells("A", "", "74.9")}</a:tbl>`
  const words =
    run("10") + run("3", 'baseline="30000"') + run(" on ") + run("Monday ", 'strike="sngStrike"') + run("now")
  const slides = packageOf({
    "ppt/presentation.xml": '<p:sldIdLst><p:sldId id="256" r:id="a"/></p:sldIdLst>',
    "ppt/_rels/presentation.xml.rels": relation("slide", "slides/slide1.xml"),
    "ppt/slides/slide1.xml": `<p:sld><a:p>${words}</a:p>${table}<a:p>${run("End")}</a:p></p:sld>`,
  })
  assert.equal(
    slidesToMarkdown(slides, "a.pptx"),
    "## Slide 1\n\n10<sup>3</sup> on ~~Monday~~ now\n\n| Drug | 1 mg | 5 mg |\n| --- | --- | --- |\n| A |  | 74.9 |\n\nEnd",
  )
})

test("the text of a Word file has its equations, and below it what stands beside the text", async () => {
  const names = `xmlns:w="${base}/wordprocessingml/2006/main" xmlns:m="${base}/officeDocument/2006/math"`
  const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
  const equation =
    "<m:oMath><m:f><m:num><m:r><m:t>4x</m:t></m:r></m:num><m:den><m:r><m:t>7</m:t></m:r></m:den></m:f></m:oMath>"
  const word = packageOf({
    "_rels/.rels": relation("officeDocument", "word/document.xml"),
    "word/_rels/document.xml.rels": relation("header", "top.xml"),
    "word/document.xml": `<w:document ${names}><w:body><w:p>${run("Solve ")}<m:oMathPara>${equation}</m:oMathPara>${run(" for x.")}</w:p></w:body></w:document>`,
    "word/top.xml": `<w:hdr ${names}><w:p>${run("Class 8b")}</w:p></w:hdr>`,
  })
  assert.equal(await wordToMarkdown(word), "Solve (4x)/(7) for x.\n\n---\n\nHeader: Class 8b")
})
