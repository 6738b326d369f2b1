import { assert, test } from "vitest"
import * as Y from "yjs"
import { takeUpdate } from "./takeUpdate.ts"

const cases: readonly [name: string, edit: (doc: Y.Doc, text: Y.Text) => void, expected: string][] = [
  ["text is taken as it is", (_doc, text) => text.insert(3, "\nmore"), "one\nmore\ntwo"],
  ["line ends of two characters become one", (_doc, text) => text.insert(4, "a\r\n\r\nb\r"), "one\na\n\nb\rtwo"],
  ["also when they come in two pieces", (_doc, text) => text.insert(3, "\r"), "one\ntwo"],
  ["a picture is left out", (_doc, text) => text.insertEmbed(1, { image: "x" }), "one\ntwo"],
  ["a shared type is left out", (_doc, text) => text.insertEmbed(1, new Y.Map([["a", 1]])), "one\ntwo"],
  ["formatting changes nothing", (_doc, text) => text.format(0, 2, { bold: true }), "one\ntwo"],
  ["elements of a list are left out", (doc) => listOver(doc).insert(0, [1, { a: 1 }, "x"]), "one\ntwo"],
]

/** The same place in the document, taken for a list by whoever wrote the update. */
function listOver(doc: Y.Doc): Y.Array<unknown> {
  const other = new Y.Doc()
  const list = other.getArray<unknown>("content")
  other.on("update", (update: Uint8Array) => Y.applyUpdate(doc, update))
  return list
}

for (const [name, edit, expected] of cases) {
  test(name, () => {
    const theirs = new Y.Doc()
    theirs.getText("content").insert(0, "one\ntwo")
    const ours = new Y.Doc()
    const text = ours.getText("content")
    Y.applyUpdate(ours, Y.encodeStateAsUpdate(theirs))
    const heard: unknown[] = []
    text.observe(({ delta }) => heard.push(...delta.map(({ insert }) => insert ?? "")))

    edit(theirs, theirs.getText("content"))
    takeUpdate(ours, Y.encodeStateAsUpdate(theirs))
    assert.equal(text.toString(), expected)
    assert.equal(text.length, expected.length)
    assert.isTrue(heard.every((insert) => typeof insert === "string"))
    // What is typed next stands where it was typed.
    text.insert(text.length - 3, "!")
    assert.equal(text.toString(), `${expected.slice(0, -3)}!two`)
  })
}
