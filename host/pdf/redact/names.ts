import { PDFArray, PDFDict, type PDFDocument, PDFHexString, PDFName, type PDFObject } from "@cantoo/pdf-lib"
import type { Wordings } from "./wordings.ts"
import { bytesOfText, textOf, type WrittenText } from "./writtenTexts.ts"

const name = PDFName.of

type Containers = readonly (PDFDict | PDFArray)[]

/** Where a dictionary names a jump target, or the state of a button. */
const references = ["AS", "D", "DV", "Dest", "V"].map(name)
const targets = ["D", "Dest"].map(name)
const drawings = ["D", "N", "R"].map(name)
const OFF = name("Off")

/** The names that people have given to jump targets and answers. All others are the format's own words. */
export function givenNames({ catalog }: PDFDocument, containers: Containers): WrittenText[] {
  const names: WrittenText[] = []
  const addKeys = (dict: PDFObject | undefined) => {
    if (!(dict instanceof PDFDict)) return
    for (const key of dict.keys())
      if (key !== OFF)
        names.push({
          text: key.decodeText(),
          replace: (text) => {
            dict.set(name(text), dict.get(key)!)
            dict.delete(key)
          },
        })
  }
  addKeys(catalog.lookup(name("Dests")))
  for (const dict of containers) {
    if (!(dict instanceof PDFDict)) continue
    for (const key of references) {
      const value = dict.lookup(key)
      if (value instanceof PDFName && value !== OFF)
        names.push({ text: value.decodeText(), replace: (text) => dict.set(key, name(text)) })
    }
    const appearance = dict.lookup(name("AP"))
    if (appearance instanceof PDFDict) for (const key of drawings) addKeys(appearance.lookup(key))
  }
  return names
}

/**
 * Gives new names to all jump targets, answers, fields and attachments whose names hold the words, wherever they are
 * named. Those that differed still do.
 */
export function renameWordings(document: PDFDocument, containers: Containers, wordings: Wordings): void {
  const { catalog, context } = document
  const names = givenNames(document, containers)
  const addText = (value: PDFObject | undefined, set: (value: PDFObject) => void) => {
    const text = textOf(context.lookup(value))
    if (text !== undefined) names.push({ text, replace: (other) => set(PDFHexString.fromText(other)) })
  }
  for (const dict of containers)
    if (dict instanceof PDFDict) for (const key of targets) addText(dict.get(key), (value) => dict.set(key, value))
  const form = catalog.lookup(name("AcroForm"))
  for (const field of form instanceof PDFDict ? branchesOf(form.lookup(name("Fields"))) : [])
    addText(field.get(name("T")), (value) => field.set(name("T"), value))
  const given = catalog.lookup(name("Names"))
  const trees = given instanceof PDFDict ? given.keys().map((key) => given.lookup(key)) : []
  const lists = trees.filter((tree) => tree instanceof PDFDict).map((tree) => ({ tree, pairs: pairsIn(tree) }))
  for (const { pairs } of lists)
    for (const pair of pairs)
      addText(pair[0], (value) => {
        pair[0] = value
      })

  const taken = new Set(names.map(({ text }) => text))
  const renamed = new Map<string, string>()
  let count = 0
  for (const { text } of names) {
    if (renamed.has(text) || wordings.in(text).length === 0) continue
    const rest = wordings.without(text)
    let other = rest
    while (!other || taken.has(other)) other = rest + signsFor(++count)
    taken.add(other)
    renamed.set(text, other)
  }
  for (const { text, replace } of names) if (renamed.has(text)) replace(renamed.get(text)!)

  // Viewers search them by halves.
  for (const { tree, pairs } of lists) {
    if (renamed.size === 0 || pairs.length === 0) continue
    const sorted = pairs.map((pair) => ({ pair, bytes: bytesOfText(context.lookup(pair[0])) }))
    sorted.sort((a, b) => Buffer.compare(a.bytes, b.bytes))
    for (const key of ["Kids", "Limits"]) tree.delete(name(key))
    tree.set(name("Names"), context.obj(sorted.flatMap(({ pair }) => pair)))
  }
}

/** No letters or digits, which could be the words again. */
const signsFor = (count: number): string => count.toString(2).replaceAll("0", "-").replaceAll("1", "_")

/** The dictionaries of a tree, each once. */
function branchesOf(kids: PDFObject | undefined): PDFDict[] {
  const branches = new Set<PDFDict>()
  const open = [kids]
  while (open.length > 0) {
    const list = open.pop()
    for (let at = 0; list instanceof PDFArray && at < list.size(); at++) {
      const branch = list.lookup(at)
      if (!(branch instanceof PDFDict) || branches.has(branch)) continue
      branches.add(branch)
      open.push(branch.lookup(name("Kids")))
    }
  }
  return [...branches]
}

/** What a tree of names leads to. */
function pairsIn(tree: PDFDict): [name: PDFObject, value: PDFObject][] {
  return [tree, ...branchesOf(tree.lookup(name("Kids")))].flatMap((branch) => {
    const list = branch.lookup(name("Names"))
    if (!(list instanceof PDFArray)) return []
    const count = Math.floor(list.size() / 2)
    return Array.from({ length: count }, (_, at): [PDFObject, PDFObject] => [list.get(2 * at), list.get(2 * at + 1)])
  })
}
