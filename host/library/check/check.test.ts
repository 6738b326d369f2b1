import { assert, test } from "vitest"
import { artifactBabel } from "./babel.ts"
import { buildReport, type DocRun, summarizeSmoke } from "./checkReport.ts"
import { checkScriptSyntax } from "./inlineScripts.ts"
import { checkPmrContract } from "./windowApiUse.ts"

const script = (code: string) => `<script>${code}</script>`

test("a script that cannot be parsed is named by its line in the document", () => {
  const html = `\n\n<script type="text/template">a b</script><script src="x">a b</script>\n<script>\nlet a = 1\nlet = = 2\n</script>\n<script type="module">await import</script>`
  const errors = checkScriptSyntax(html, artifactBabel)
  assert.equal(errors.length, 2)
  assert.match(errors[0]!, /^JavaScript syntax error \(document line ~6\): Unexpected token \(3:6\)/)
  assert.match(errors[1]!, /^JavaScript syntax error \(document line ~8\)/)
})

const ready = "window.pmr && pmr.ready();"
const space = { hasApp: true, collections: ["tasks", "notes"], connectors: [] }
const uses: readonly [code: string, expected: string, space?: typeof space][] = [
  ["let a", ""],
  ["// pmr", "the document never calls"],
  ["window.pmr.ready()", "without asking for `window.pmr` first"],
  ["window.pmr?.ready()", ""],
  [`${ready} pmr.connectors.forEach(a); pmr.available; pmr.data`, ""],
  [`${ready} pmr.foo`, "the document reads `pmr.foo`, which does not exist"],
  [`${ready} pmr.foo()`, "`pmr.foo(…)` is not a document API method. The full API is: pmr.ready, pmr.ai, pmr.app,"],
  [`${ready} pmr.data.set("tasks", 1)`, "use pmr.data.put(collection, key, value)"],
  [`${ready} pmr.data.put(name, 1, 2)`, ""],
  [
    `${ready} pmr . data . put ( "tasks", 1, 2); pmr.app('slack', "post")`,
    'declaring exactly collections: ["tasks"] and connectors: ["slack"].',
  ],
  [`${ready} pmr.data.get("tasks", 1)`, 'collection "notes" was declared but the document never uses it', space],
  [`${ready} pmr.data.get("jobs", 1)`, 'the collection "jobs", which was not declared', space],
]
test.each(uses)("the calls in %j", (code, expected, declared) => {
  const { errors, warnings } = checkPmrContract(script(code), declared)
  const found = [...errors, ...warnings]
  if (expected) assert.include(found[0], expected)
  else assert.deepEqual(found, [])
})

test("what went wrong in a run is an error, what was only printed a warning", () => {
  const run: DocRun = {
    rendered: false,
    stuckLoading: "Loading…",
    interactive: 0,
    expectedInteractive: false,
    clicked: 2,
    clickErrors: [{ label: "", error: "no" }],
    pageErrors: Array.from({ length: 10 }, () => "bad"),
    rejections: [],
    consoleErrors: ["printed"],
    cspViolations: [],
    pmrCalls: [],
  }
  const { errors, warnings } = summarizeSmoke(run)
  assert.equal(errors.length, 8)
  assert.equal(errors[6], 'clicking "a control" threw: no')
  assert.include(errors[7], "rendered nothing")
  assert.deepEqual(buildReport({ errors: [], warnings }, run), {
    complete: true,
    warnings: ["console error: printed"],
    ran: { rendered: false, controlsClicked: 2 },
  })
  assert.deepEqual(summarizeSmoke({ skipped: true, reason: "x" }), { errors: [], warnings: [] })
})
