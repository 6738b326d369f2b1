import { PDFArray, type PDFContext, PDFDict, PDFName, type PDFObject, PDFRef, PDFStream } from "@cantoo/pdf-lib"
import { childrenOf } from "./document.ts"

// Trees of names and numbers are lists in which every second item belongs to the one before it.
const pairedLists = new Set([PDFName.of("Names"), PDFName.of("Nums")])

/** Takes the objects out of everything that refers to them. */
export function removeReferences(context: PDFContext, gone: ReadonlySet<PDFObject>): void {
  if (gone.size === 0) return
  const containers = containersOf(context)
  for (const container of containers) {
    if (!(container instanceof PDFDict)) continue
    for (const [key, value] of container.entries()) {
      if (gone.has(value)) container.delete(key)
      else if (pairedLists.has(key)) removePairs(context.lookup(value), gone)
    }
  }
  for (const container of containers)
    if (container instanceof PDFArray)
      for (let at = container.size() - 1; at >= 0; at--) if (gone.has(container.get(at))) container.remove(at)
}

function removePairs(list: PDFObject | undefined, gone: ReadonlySet<PDFObject>): void {
  if (!(list instanceof PDFArray)) return
  for (let at = list.size() - (list.size() % 2); at >= 2; at -= 2) {
    if (!gone.has(list.get(at - 1))) continue
    list.remove(at - 1)
    list.remove(at - 2)
  }
}

/** All dictionaries and lists of the file, those within others too. */
export function containersOf(context: PDFContext): (PDFDict | PDFArray)[] {
  const containers: (PDFDict | PDFArray)[] = []
  const open: PDFObject[] = context.enumerateIndirectObjects().map(([, object]) => object)
  while (open.length > 0) {
    const object = open.pop()!
    const container = object instanceof PDFStream ? object.dict : object
    if (!(container instanceof PDFDict || container instanceof PDFArray)) continue
    containers.push(container)
    for (const child of childrenOf(container)) if (!(child instanceof PDFRef)) open.push(child)
  }
  return containers
}
