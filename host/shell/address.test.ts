import { assert, test } from "vitest"
import { toPrivateAddress, toWebAddress, translateHtml, translatePolicy } from "./address.ts"

test("private addresses have a second form, and lead back from it", () => {
  for (const [own, web] of [
    ["pmr-doc://library/A%20b?inspect=1", "https://412062.library.pmr-doc.localhost/A%20b?inspect=1"],
    ["pmr-doc://react-runtime/a/b.js", "https://react-runtime.pmr-doc.localhost/a/b.js"],
    ["pmr-media://thumb/x_1?v=2", "https://thumb.pmr-media.localhost/x_1?v=2"],
  ] as const) {
    assert.equal(toWebAddress(own), web)
    assert.equal(toPrivateAddress(web), own)
    assert.equal(toPrivateAddress(own), own)
  }
})

test("other addresses stay what they are", () => {
  for (const address of [
    "https://example.org/",
    "https://x.pmr-doc.localhost.example.org/",
    "http://x.pmr-doc.localhost/",
    // Each document is answered under its own host alone.
    "https://library.pmr-doc.localhost/a",
    "https://62.library.pmr-doc.localhost/a",
  ]) {
    assert.isNull(toPrivateAddress(address))
    assert.equal(toWebAddress(address), address)
  }
})

test("a page of nothing but frames is translated in no time", () => {
  const page = "<iframe src=".repeat(100_000)
  const started = performance.now()
  assert.equal(translateHtml(page), page)
  assert.isBelow(performance.now() - started, 10_000)
})

test("policies and pages admit both forms", () => {
  assert.equal(
    translatePolicy("script-src blob: pmr-doc:; frame-src pmr-doc:"),
    "script-src blob: pmr-doc: https://*.pmr-doc.localhost; frame-src pmr-doc: https://*.pmr-doc.localhost",
  )
  assert.equal(
    translateHtml(
      `<script type="importmap">{"a":"pmr-doc://lib/a.js"}</script><iframe id=x src='pmr-doc://mem/a'></iframe><img src="pmr-doc://mem/b">`,
    ),
    `<script type="importmap">{"a":"https://lib.pmr-doc.localhost/a.js"}</script><iframe id=x src='https://61.mem.pmr-doc.localhost/a'></iframe><img src="pmr-doc://mem/b">`,
  )
})
