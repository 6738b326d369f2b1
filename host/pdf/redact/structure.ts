import { PDFArray, PDFDict, type PDFDocument, PDFName, PDFNumber, type PDFObject, type PDFRef } from "@cantoo/pdf-lib"

const name = PDFName.of
const KIDS = name("K")
const PAGE = name("Pg")
// What an element says of its content, for those who can't see it.
const texts = ["ActualText", "Alt", "E", "T"].map(name)

/**
 * Takes the content of pages out of the document's structure, which repeats their texts. Answers the elements that are
 * left without content.
 */
export function pruneStructure(document: PDFDocument, pages: ReadonlySet<PDFObject>): Set<PDFObject> {
  const { catalog, context } = document
  const gone = new Set<PDFObject>()
  const root = catalog.lookup(name("StructTreeRoot"))
  if (!(root instanceof PDFDict)) return gone

  const seen = new Set<PDFDict>()
  const prune = (element: PDFDict, inherited: PDFObject | undefined) => {
    if (seen.has(element)) return
    seen.add(element)
    const page = element.get(PAGE) ?? inherited
    const kids = kidsOf(element)
    const left = kids.filter((kid) => {
      const content = context.lookup(kid)
      if (!(content instanceof PDFDict)) return !(page && pages.has(page))
      if (!content.has(name("MCID")) && !content.has(name("Obj"))) {
        prune(content, page)
        return !gone.has(kid)
      }
      const own = content.get(PAGE) ?? page
      return !(own && pages.has(own))
    })
    if (left.length === kids.length) return
    for (const text of texts) element.delete(text)
    element.set(KIDS, context.obj(left))
    const ref = left.length === 0 ? refs.get(element) : undefined
    if (ref) gone.add(ref)
  }
  const refs = new Map<PDFObject, PDFRef>(context.enumerateIndirectObjects().map(([ref, object]) => [object, ref]))
  prune(root, undefined)
  gone.delete(refs.get(root)!)

  const keys = new Set<number>()
  for (const page of pages) {
    const key = (context.lookup(page) as PDFDict | undefined)?.lookup(name("StructParents"))
    if (key instanceof PDFNumber) keys.add(key.asNumber())
  }
  removeNumbers(root.lookup(name("ParentTree")), keys)
  return gone
}

function kidsOf(element: PDFDict): PDFObject[] {
  const kids = element.lookup(KIDS)
  if (kids instanceof PDFArray) return kids.asArray()
  const kid = element.get(KIDS)
  return kid ? [kid] : []
}

/** Out of a tree that leads from numbers to objects. */
function removeNumbers(tree: PDFObject | undefined, keys: ReadonlySet<number>, depth = 0): void {
  if (!(tree instanceof PDFDict) || depth > 50) return
  const numbers = tree.lookup(name("Nums"))
  if (numbers instanceof PDFArray)
    for (let at = numbers.size() - (numbers.size() % 2); at >= 2; at -= 2) {
      const key = numbers.lookup(at - 2)
      if (!(key instanceof PDFNumber) || !keys.has(key.asNumber())) continue
      numbers.remove(at - 1)
      numbers.remove(at - 2)
    }
  const kids = tree.lookup(name("Kids"))
  if (kids instanceof PDFArray) for (let at = 0; at < kids.size(); at++) removeNumbers(kids.lookup(at), keys, depth + 1)
}
