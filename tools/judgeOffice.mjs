// Lets other programs judge what is done to documents: `node tools/judgeOffice.mjs [folder of .docx files]`.
// Edits each Word file silently and as tracked changes, and compares what LibreOffice reads after accepting and rejecting
// them. Then writes a document of each kind and prints the pictures of its pages, to be looked at.
// Fields and placeholders, which LibreOffice fills anew, count as differences.
// Needs LibreOffice with python3-uno, and poppler-utils.
import { spawnSync } from "node:child_process"
import { closeSync, existsSync, mkdtempSync, openSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { basename, join, resolve } from "node:path"
import { Worker } from "node:worker_threads"
import { buildAll } from "./build.mjs"
import { root } from "./root.mjs"

const samples = process.argv[2] ?? join(root, "node_modules/mammoth/test/test-data")
await buildAll()
const worker = new Worker(join(root, "dist/host/officeWorker.js"))
const out = mkdtempSync(join(tmpdir(), "judge-"))

function call(task, ...args) {
  worker.postMessage({ task, args })
  return new Promise((resolve, reject) => {
    worker.once("message", ({ answer, failure }) => (failure ? reject(new Error(failure)) : resolve(answer)))
  })
}

async function withFile(path, use) {
  const file = openSync(path, "r")
  try {
    return await use(file)
  } finally {
    closeSync(file)
  }
}

/** Changes in several paragraphs, from the last to the first, so that their numbers hold. */
function editsFor(view) {
  const rows = [...view.matchAll(/^ *(\d+)\t(?:\[[^\]]*\] )?(.*)$/gm)].filter(
    ([, , text]) => !/^\((?:empty paragraph|no text)\)$/.test(text),
  )
  return rows.reverse().flatMap(([, number, text], index) => {
    const paragraph = Number(number)
    // In the middle, where words can move, and two of them, which may stand in different runs.
    const phrases = text.match(/\p{L}{3,}(?: \p{L}+)?/gu) ?? []
    const find = phrases[Math.floor((phrases.length - 1) / 2)]
    if (index % 5 === 1) return [{ paragraph, insert_before: "A new paragraph & more" }]
    if (index % 5 === 3) return [{ paragraph, delete: true }]
    return find ? [{ paragraph, find, replace: index % 2 ? "" : "CHANGED", all: true }] : []
  })
}

const jobs = []
const judged = []
for (const name of readdirSync(samples).filter((file) => file.endsWith(".docx"))) {
  const source = resolve(samples, name)
  const target = (kind) => join(out, `${basename(name, ".docx")}.${kind}`)
  try {
    const edits = editsFor(await withFile(source, (file) => call("readDocx", file, { limit: 60 })))
    if (edits.length === 0) continue
    for (const [kind, trackChanges] of [
      ["silent.docx", false],
      ["tracked.docx", true],
    ]) {
      const { document } = await withFile(source, (file) => call("editDocx", file, edits, { trackChanges }))
      writeFileSync(target(kind), document)
    }
    jobs.push(["keep", source, target("before.txt")], ["reject", target("tracked.docx"), target("rejected.txt")])
    jobs.push(
      ["keep", target("silent.docx"), target("after.txt")],
      ["accept", target("tracked.docx"), target("accepted.txt")],
    )
    judged.push({ name, target })
  } catch (error) {
    console.log(`${name}: ${error.message}`)
  }
}

const markdown =
  "## Figures\n\n| Region | Sum |\n|---|--:|\n| North | 1,200 |\n\n1. One\n   - Two\n\n> A quote\n\n```\ncode\n```"
const rows = [
  ["Region", "Sum"],
  ["North", 1200],
  ["Total", "=SUM(B2:B2)"],
]
const slides = [
  { title: "Report", subtitle: "May" },
  { title: "Figures", bullets: ["One", { text: "Two", level: 1 }], body: "Text." },
]
const written = {
  "report.docx": (await call("writeDocx", { title: "Report", markdown }, out)).file,
  "report.xlsx": (await call("writeXlsx", [{ name: "Sums", rows }])).file,
  "report.pptx": (await call("writePptx", slides, "Report", out)).file,
}
for (const [name, content] of Object.entries(written)) writeFileSync(join(out, name), content)
await worker.terminate()

const lines = jobs.map((job) => job.join("\t")).join("\n")
const office = spawnSync("/usr/bin/python3", [join(root, "tools/judgeOffice.py")], { input: lines, encoding: "utf8" })
console.log(office.stdout + office.stderr)
const same = (a, b) => existsSync(a) && existsSync(b) && readFileSync(a, "utf8") === readFileSync(b, "utf8")
let failures = 0
for (const { name, target } of judged) {
  const rejected =
    same(target("before.txt"), target("rejected.txt")) || "rejecting the changes does not bring back the text"
  const accepted = same(target("after.txt"), target("accepted.txt")) || "accepting them differs from editing silently"
  const faults = [rejected, accepted].filter((fault) => fault !== true)
  if (faults.length > 0) failures++
  console.log(`${faults.length > 0 ? "BAD" : "ok "} ${name} ${faults.join("; ")}`)
}

for (const name of Object.keys(written)) {
  spawnSync("soffice", ["--headless", "--convert-to", "pdf", "--outdir", out, join(out, name)])
  const pictures = join(out, name.replace(".", "-"))
  spawnSync("pdftoppm", ["-r", "80", "-png", join(out, "report.pdf"), pictures])
}
for (const file of readdirSync(out).filter((name) => name.endsWith(".png"))) console.log(join(out, file))
process.exitCode = failures > 0 ? 1 : 0
