import { assert, test } from "vitest"
import { injectPreviewInspector } from "./inspectorTag.ts"
import { servedPage } from "./servedPage.ts"

const order = (html: string) =>
  [...html.matchAll(/<(?:script|style) data-pmr="([\w-]+)">|(<\/?(?:head|body)>|<p>)/g)]
    .map(([, name, tag]) => name ?? tag)
    .join(" ")

const whole = `<head></head><body><script>const end = "</body>"</script><p>Text</body>`
const cases: readonly [name: string, html: string, order: string][] = [
  ["a shown document", servedPage(whole), "<head> csp-report </head> <body> app-bridge </body> <p> doc-theme </body>"],
  [
    "a document with an inspector",
    servedPage(whole, { inspectorAccent: "1, 2, 3" }),
    "<head> csp-report </head> <body> app-bridge </body> <p> inspector doc-theme </body>",
  ],
  [
    "a checked document",
    servedPage(whole, { isCheck: true }),
    "<head> check-harness csp-report </head> <body> </body> <p> doc-theme </body>",
  ],
  ["a checked fragment", servedPage("<p>Text", { isCheck: true }), "check-harness csp-report <p> doc-theme"],
  ["a preview", injectPreviewInspector("<p>Text", "#010203"), "<p> doc-theme inspector"],
]
for (const [name, html, expected] of cases) test(name, () => assert.equal(order(html), expected))

test("the inspector takes the accent as it is", () => {
  const page = servedPage(whole, { inspectorAccent: "$&, 2, 3" })
  assert.include(page, "$&, 2, 3")
  assert.notInclude(page, "%ACCENT%")
})

test("errors in a document keep their lines", () => {
  const page = "<head>\n</head><body>\n<p>here</body>"
  for (const isCheck of [true, false]) {
    assert.equal(servedPage(page, { isCheck }).split("<p>here")[0]?.split("\n").length, 3)
  }
})
