import { resolve } from "node:path/posix"
import { assert, test, vi } from "vitest"
import { listExtractFiles } from "./documentFiles.ts"

test("documents are found however deep they lie, the nearest first, and a link to their own folder ends", async () => {
  const dir = (name: string) => ({ name, type: "dir" })
  const file = (name: string) => ({ name, type: "file" })
  const folders: Record<string, unknown> = {
    ".": [dir("clients"), file("top.md")],
    clients: [dir("Marlow"), dir("up")],
    "clients/Marlow": [dir("2026")],
    "clients/Marlow/2026": [dir("letters")],
    "clients/Marlow/2026/letters": [file("offer.md"), dir("site-packages")],
  }
  vi.stubGlobal("pmr", {
    invokeTool: async (_name: string, { path }: { path: string }) => ({
      ok: true,
      result: JSON.stringify(folders[path.replace(/(?:clients\/up\/)+/, "")]),
    }),
    realPlaces: async (root: string, paths: readonly string[], others: readonly string[] = []) =>
      [...paths, ...others].map((path) => (path.endsWith("/up") ? root : resolve(root, path))),
  })
  const { files, isCapped } = await listExtractFiles(["."], "/work", 9)
  assert.deepEqual([files, isCapped], [["top.md", "clients/Marlow/2026/letters/offer.md"], false])
  assert.deepInclude(await listExtractFiles(["."], "/work", 1), { files: ["top.md"], isCapped: true })
})
