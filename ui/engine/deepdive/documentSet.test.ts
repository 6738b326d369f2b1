import { assert, test } from "vitest"
import { fakeModel } from "../../../test/page/fakeModel.ts"
import { loadDocumentSet } from "./documentSet.ts"

test("only the documents that were read are counted, and the others named to the user and the models, data to these alone", async () => {
  const files = Array.from({ length: 9 }, (_, number) => `${number}.md`)
  const photographs = files.map((name) => `${name}.jpg`)
  fakeModel([], {
    findDocuments: async () => ({ files, others: [...photographs, "sales.csv"], notes: [], isCapped: false }),
    invokeTool: async () => ({ ok: true, result: `1\t${"x".repeat(190_000)}` }),
  })
  const { files: count, text, warnings } = await loadDocumentSet("/work")
  assert.equal(count, 7)
  assert.lengthOf(warnings, 1)
  assert.include(warnings[0], "2 file(s) at the tail were not reviewed: 7.md, 8.md.")
  assert.match(
    text,
    /^=== NOT IN THIS SET ===[^=]+7\.md, 8\.md\.[^=]+only \.md and \.txt files are: sales\.csv\.[^=]+=== FILE: 0\.md ===/,
  )
})
