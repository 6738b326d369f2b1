import { assert, test } from "vitest"
import { htmlArtifactKey, reactArtifactKey } from "./artifactKeys.ts"
import { atBodyEnd, atBodyStart, atHeadStart } from "./docInject.ts"
import { withoutData } from "./frame/inspector/withoutData.ts"
import { accentRgbTriple, docPlaceholderHtml, previewHtml } from "./previewPages.ts"

test("artifacts keep their keys, and no data is not the same as null", () => {
  assert.equal(htmlArtifactKey("abc"), "a3772q3-3")
  assert.equal(reactArtifactKey("abc"), "rykdfyj-4")
  assert.equal(reactArtifactKey("abc", null), "rr5noli-8")
})

const page = '<head a><script>"</head><body></body>"</script></head><!-- <body> --><body b>x</body>'
const places: readonly [name: string, insert: typeof atBodyEnd, html: string, result: string][] = [
  ["scripts and comments hold no tags", atBodyStart, page, page.replace("<body b>", "<body b>!")],
  ["the last closing tag is the real one", atBodyEnd, "<body>a</body>b</BODY>", "<body>a</body>b!</BODY>"],
  ["a fragment has a start and an end", atBodyEnd, "<p>", "<p>!"],
  ["without a body its start is the end of the head", atBodyStart, "<head>a</head>b", "<head>a!</head>b"],
  ["the type of the page stays in front", atHeadStart, "<!doctype html><p>", "<!doctype html>!<p>"],
  ["a header is no head", atHeadStart, "<header></header>", "!<header></header>"],
]
for (const [name, insert, html, result] of places) test(name, () => assert.equal(insert(html, "!"), result))

test.each(["<script>", "<script ", "<!--", "<head "])("a document of nothing but %s is read in no time", (text) => {
  const started = performance.now()
  assert.equal(atBodyStart(text.repeat(100_000), "!")[0], "!")
  assert.isBelow(performance.now() - started, 10_000)
})

test("documents without readable content come as a note, others not before their content", () => {
  assert.include(previewHtml("pdf", "x"), "PDF documents open in the Pelmora desktop app.")
  assert.include(docPlaceholderHtml("docx", "A", { openable: true }), "Word document — open it to read it.")
  assert.isNull(previewHtml("markdown", undefined))
  assert.equal(previewHtml("html", ""), "")
  const shown = previewHtml("markdown", "a\nb", '<b> & "c"')
  assert.include(shown, '<main class="pmr-doc-page"><p data-pmr-line="0-2">')
  assert.include(shown, "<title>&lt;b&gt; &amp; &quot;c&quot;</title>")
})

test("a Hebrew document has its lists and tables on the right, and foreign paragraphs run their own way", () => {
  const page =
    previewHtml(
      "markdown",
      "# Docker\n\nDocker הוא כלי להרצת שירותים במחשב.\n\nPlain *text*.\n\n```\nlet code = 1\n```",
    ) ?? ""
  assert.include(page, '<main class="pmr-doc-page" dir="rtl">')
  assert.include(page, '<p data-pmr-line="2-3">Docker הוא')
  assert.include(page, '<p data-pmr-line="4-5" dir="ltr">Plain <em>')
  assert.include(previewHtml("markdown", "Plain, שלום"), '<main class="pmr-doc-page"><p data-pmr-line="0-1">')
})

test("a section is told by its words, not by the data of its pictures", () => {
  const section = (data: string) =>
    `<section style="background: url(data:image/gif;base64,${data})">Sleeps four</section>`
  assert.equal(withoutData(section("A".repeat(100_000))), section("…"))
})

test("an accent that cannot be read is the first one", () => {
  assert.deepEqual(["#7AA2F7", "#abc"].map(accentRgbTriple), ["122, 162, 247", "106, 212, 163"])
})
