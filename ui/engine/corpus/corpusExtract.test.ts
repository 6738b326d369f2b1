import { assert, test } from "vitest"
import type { HostBridge } from "../../../common/bridge.ts"
import { type FakeAnswer, fakeModel } from "../../../test/page/fakeModel.ts"
import { runCorpusExtract } from "./corpusExtract.ts"
import { mergeLedgerRows, parseLedgerRows } from "./ledgerRows.ts"
import { writeLedger } from "./ledgerText.ts"

const page = (first: number, last: number, text: string) =>
  Array.from({ length: last - first + 1 }, (_, n) => `${first + n}\t${text}`).join("\n")
const files: Record<string, (offset: number) => string> = {
  "a.md": (offset) =>
    offset === 1
      ? `${page(1, 1600, "Price 5")}\n\n[Showing lines 1-1600 of 1700. The file continues — call read_file with offset=1601 to read more. Line numbers are a reference column, not file content.]`
      : `${page(1601, 1700, "")}\n\n[Showing lines 1601-1700 of 1700 (end of file).]`,
  "sub/b.txt": () => page(1, 2, "Price 6"),
}
const invokeTool: HostBridge["invokeTool"] = async (name, args) => {
  const { path, offset } = args as { path: string; offset: number }
  const file = files[path]
  return file && name === "read_file" ? { ok: true, result: file(offset) } : { ok: false, error: `No ${path}.` }
}

/** In the folder, its folder `sub`, or a file. */
const findDocuments: HostBridge["findDocuments"] = async (_root, paths) => {
  const files = paths.flatMap((path) =>
    path === "." ? ["a.md", "sub/b.txt"] : path === "sub" ? ["sub/b.txt"] : [path],
  )
  return { files, others: paths.includes("sub") ? ["sub/lease.docx"] : [], notes: [], isCapped: false }
}

async function extract(args: Record<string, unknown>, answers: readonly FakeAnswer[] = []) {
  const model = fakeModel(answers, { findDocuments, invokeTool })
  const rows: string[] = []
  const result = await runCorpusExtract(args, {
    folder: "/work",
    isAborted: () => false,
    callbacks: {
      onToolBegin: ({ arguments: written }) => void rows.push(JSON.parse(written).name),
      onToolEnd: (_call, text) => void rows.push(text),
      registerCancel() {},
    },
  })
  return { ...model, rows, text: result.result ?? "" }
}

test("reads a folder in chunks and puts contradictions first", async () => {
  const { text, rows, requests } = await extract({ instruction: "Prices." }, [
    { text: "| Acme | price | 5 USD | a.md:3 | Price 5 |" },
    { text: "| ACME | Price | 6 USD | sub/b.txt:1 | Price 6 |\n| entity | attribute | value | location | quote |" },
  ])
  assert.lengthOf(requests, 2)
  assert.include(String(requests[0]?.messages[0]?.content), "focus from the orchestrator:\nPrices.")
  assert.includeMembers(rows, ["extract · a.md (lines 1-1600)", "1 row(s) from sub/b.txt:1-2"])
  assert.equal(
    text,
    `<corpus_ledger files=2 chunks=2 rows=2 collisions=1>

## COLLISION CANDIDATES (same entity + attribute, different values - READ every cited span before reporting)

### Acme · price — 2 distinct values
| Acme | price | 5 USD | a.md:3 | Price 5 |
| ACME | Price | 6 USD | sub/b.txt:1 | Price 6 |

## LEDGER (sorted by entity)
| entity | attribute | value | location | quote |
| Acme | price | 5 USD | a.md:3 | Price 5 |
| ACME | Price | 6 USD | sub/b.txt:1 | Price 6 |`,
  )
})

test("says what is missing when a file or an extractor fails", async () => {
  const { text, rows } = await extract({ paths: ["sub", "gone.md"] }, [{ text: "nothing" }])
  assert.include(text, "NOTE: FAILED read gone.md: No gone.md. - coverage is incomplete there.")
  assert.include(text, "only .md and .txt files are: sub/lease.docx. Convert them")
  assert.include(text, "(none detected.")
  assert.include(rows, "0 row(s) from sub/b.txt:1-2")
  assert.include((await extract({ paths: ["sub"] }, [{ error: "Down" }])).text, "extract sub/b.txt:1-2: Down")
})

test("an extractor that the output limit cuts goes on, and what it never gets to is named", async () => {
  const row = (n: number) => `| Acme | price ${n} | ${n} USD | b:${n} | Price |\n`
  const cut = [1, 2, 3, 4, 5].map((n) => ({ text: row(n), finish: "length" }))
  const whole = await extract({ paths: ["sub"] }, [cut[0]!, { text: row(2) }])
  assert.include(whole.text, "rows=2 ")
  assert.notInclude(whole.text, "FAILED")
  const { text } = await extract({ paths: ["sub"] }, cut)
  assert.match(text, /rows=5 [\s\S]*FAILED extract sub\/b\.txt:1-2: The model's answer was cut off/)
  const refused = await extract({ paths: ["sub"] }, [cut[0]!, { error: "The context is full" }])
  assert.match(refused.text, /rows=1 [\s\S]*FAILED extract sub\/b\.txt:1-2: The model's answer was cut off/)
})

test.each(["../x", "C:notes", "/etc", "~/x", "a/../../b"])("never reads %s", async (path) => {
  assert.include((await extract({ paths: [path] })).text, `rejected: ${path}.`)
})

test("the same fact is one row, however it is written", () => {
  const rows = parseLedgerRows(
    `| Acme Corp | Purchase price | $1,250,000 | b.md:10 | a | b |
|---|---|---|---|---|
| acme  corp | purchase price | $1250000 | b.md:9 | x |
| Acme Corp | Purchase price | $1,250,000 | b.md:10 | b again |
| Only | four | cells | here |
| Bare | place | 1 | | q |`,
    "b.md",
  )
  assert.deepEqual(
    mergeLedgerRows(rows).map(({ location, quote }) => `${location} ${quote}`),
    ["b.md:9 x", "b.md:10 a|b", "b.md q"],
  )
  assert.equal(rows[0]?.valueNorm, rows[1]?.valueNorm)
})

test("a large ledger stays readable and says what it leaves out", () => {
  const lines = Array.from({ length: 3000 }, (_, n) => `| e${n % 1500} | a | ${n} | f:${n} | ${"q".repeat(60)} |`)
  const rows = mergeLedgerRows(parseLedgerRows(lines.join("\n"), "f"))
  const text = writeLedger({ files: 1, chunks: 1, rows, notes: [] })
  assert.isBelow(text.length, 100_000)
  assert.match(text, /…\[showing \d+ of 1500 collision groups/)
  assert.match(text, /…\[ledger truncated: showing \d+ of 3000 rows to stay under 100.000 chars\. Re-run/)
})
