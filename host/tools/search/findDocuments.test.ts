import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { afterAll, assert, beforeAll, test } from "vitest"
import { findDocuments } from "./findDocuments.ts"

const root = mkdtempSync(join(tmpdir(), "pmr-documents-"))
const own = ["top.md", "vendor/acme.com/offer.txt", "clients/Marlow/2026/letters/offer.md"]
const ofPackages = [
  ".cargo/registry/a/README.md",
  "code/vendor/github.com/a/README.md",
  "go/pkg/mod/a@v1.2.3/README.md",
  "lib/site-packages/a/README.md",
  "shop/vendor/bundle/a/README.md",
]
const others = ["letter.jpg", "page.html", "offer.pages/page_0001.png"]
beforeAll(() => {
  for (const path of [...own, ...ofPackages, "scan.pdf", "sales.csv", "offer.docx", "offer.md", ...others]) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), "")
  }
  symlinkSync(root, join(root, "clients/up"))
  symlinkSync(tmpdir(), join(root, "clients/away"))
  symlinkSync("circle", join(root, "circle"))
})
afterAll(() => rmSync(root, { recursive: true }))

const find = (path: string, maxFiles = 99) => findDocuments(root, [{ path, place: join(root, path) }], maxFiles)

test("a user's documents are found however deep they lie, the nearest first, without those of installed packages", () => {
  assert.deepEqual(find("."), {
    files: ["offer.md", ...own],
    others: ["letter.jpg", "page.html", "sales.csv", "scan.pdf"],
    notes: ["could not list clients/away: it is outside the working folder"],
    isCapped: false,
  })
  assert.deepInclude(find(".", 1), { files: ["offer.md"], isCapped: true })
})

test("what is asked for by its name is read, whatever it is", () => {
  assert.deepEqual(find("code/vendor").files, ["code/vendor/github.com/a/README.md"])
  assert.deepEqual(find(".cargo").files, [".cargo/registry/a/README.md"])
  assert.deepEqual(find("scan.pdf").files, ["scan.pdf"])
})
