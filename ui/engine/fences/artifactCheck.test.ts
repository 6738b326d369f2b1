import { assert, test } from "vitest"
import { checkBracketBalance, checkReactArtifact } from "./artifactCheck.ts"

const app = "export default function App() { return null }"

const checks: readonly [name: string, source: string, errors: readonly string[]][] = [
  ["the toolkit may be imported", `import React from "react"\nimport {\n  Bar,\n} from "recharts"\n${app}`, []],
  [
    "anything else is named",
    `import _ from "lodash"\nimport "./x.css"\nconst a = require("fs")\n${app}`,
    ['import of "lodash", "./x.css", "fs" cannot be resolved'],
  ],
  ["a default export is a must", "export function App() {}", ["no `export default` found"]],
]
for (const [name, source, errors] of checks) {
  test(name, async () => {
    const result = await checkReactArtifact(source)
    assert.equal(result.ok, errors.length === 0)
    assert.equal(result.errors.length, errors.length)
    for (const [index, error] of errors.entries()) assert.include(result.errors[index]!, error)
  })
}

const brackets: readonly [name: string, source: string, error: string | null][] = [
  ["comments, strings and templates do not count", "a( // )\n '{' + \"}\" /* ] */ + `}` )", null],
  ["an apostrophe in text ends with its line", "<p>don't</p>\n()", null],
  ["code inside a template is code", "`a \u0024{ { a: `}` } } b`", null],
  ["a cut module", "function a() {\n  if (x) {", 'unclosed "{" at end of file (2 brackets left open)'],
  ["a wrong closer", `${"\n".repeat(11)}(}`, 'near line 12: found "}" closing "("'],
  ["a closer too many", ")", 'found ")" with nothing open'],
  ["a comment that never ends", "{ /* {", "unterminated /* block comment */"],
  ["a template that never ends", "(`abc", "unterminated `template literal`"],
]
for (const [name, source, error] of brackets) {
  test(`brackets: ${name}`, () => {
    const found = checkBracketBalance(source)
    if (error) assert.include(found, error)
    else assert.isNull(found)
  })
}
