import { assert, test } from "vitest"
import { artifactNames } from "./artifactNames.ts"
import type { ChatArtifact } from "./records/chat.ts"

test("only a later version of the same kind of file has a number", () => {
  const kinds = ["docx", "pdf", "docx", "html", undefined]
  const artifacts = kinds.map(
    (docKind, id): ChatArtifact => ({
      id: String(id),
      title: "Offer 118",
      kind: docKind ? "doc" : "html",
      ...(docKind && { docKind }),
      source: "",
      createdAt: 0,
      version: 1,
    }),
  )
  assert.deepEqual(
    [...artifactNames(artifacts).values()],
    ["", "", " v2", "", " v2"].map((end) => `Offer 118${end}`),
  )
})
