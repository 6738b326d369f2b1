import { xmlDecode, xmlEncode } from "../xml.ts"
import { childrenOf } from "./elements.ts"
import type { PackageTexts } from "./package.ts"
import { findCloseIdx, scanTags } from "./tags.ts"
import { findRanges, isMidWord } from "./wording.ts"

/** Where a control's text really stands: in the properties of the file, such as its title. */
export interface Binding {
  readonly path: string
  readonly store: string
}

/** Gives a property its text, which Word shows in every control that is bound to it. False when it isn't found. */
export function writeProperty(texts: PackageTexts, { path, store }: Binding, text: string): boolean {
  for (const name of texts.names) {
    if (!/^docProps\/\w+\.xml$|^customXml\/item\d+\.xml$|\.psmdcp$/.test(name)) continue
    const about = name.startsWith("customXml/") ? texts.read(name.replace("/item", "/itemProps")) : ""
    if (about && !about.toLowerCase().includes(store.toLowerCase())) continue
    const xml = texts.read(name)
    const changed = withText(xml, path, text)
    if (changed === undefined) continue
    texts.write(name, changed)
    return true
  }
  return false
}

/** The names of the file's properties in which a wording stands, such as "title". */
export function propertiesWith(texts: PackageTexts, words: string): string[] {
  const parts = texts.names.filter((name) => /^docProps\/\w+\.xml$|\.psmdcp$/.test(name))
  const found = parts.flatMap((part) => {
    try {
      return [...texts.read(part).matchAll(PROPERTY)]
    } catch {
      return [] // the document can be edited all the same
    }
  })
  const stands = (text: string) =>
    findRanges(text, words).some(({ start, end }) => !isMidWord(text, start) && !isMidWord(text, end))
  const names = found
    // Dates and numbers are nobody's words.
    .filter(([, , , text = ""]) => /\p{L}{2}/u.test(text) && stands(xmlDecode(text)))
    .map(([, own, element = ""]) => xmlDecode(own ?? element.replace("lpstr", "TitlesOfParts")))
  return [...new Set(names)].filter((name) => !NOBODYS_WORDS.has(name))
}
/** The program, its template and the addresses of links. */
const NOBODYS_WORDS = new Set(["Application", "Template", "lpwstr"])
/** An element with a text. Those that people add have their name in the one around it. */
const PROPERTY = /(?:<property\s[^>]*?name="([^"]*)"[^>]*>\s*)?<(?:[\w-]+:)?([\w-]+)(?:\s[^<>]*)?>([^<]*[^<\s][^<]*)</g

/** With another text in the element that a path such as "/ns1:coreProperties[1]/ns0:title[1]" names. */
function withText(xml: string, path: string, text: string): string | undefined {
  const tags = scanTags(xml)
  let parent = -1
  let close = tags.length
  for (const step of path.split("/").filter(Boolean)) {
    const [, name, place = "1"] = /^(?:[\w.-]+:)?([\w.-]+)(?:\[(\d+)\])?$/.exec(step) ?? []
    const found = childrenOf(tags, parent, close).filter((at) => tags[at]!.name.split(":").at(-1) === name)
    parent = found[Number(place) - 1] ?? -1
    if (parent < 0) return undefined
    close = findCloseIdx(tags, parent, tags[parent]!.name)
  }
  const { start, end, name } = tags[parent]!
  const opening = xml.slice(start, end).replace(/\s+xsi:nil="[^"]*"|\s*\/(?=>$)/g, "")
  const rest = xml.slice(close < 0 ? end : tags[close]!.end)
  return `${xml.slice(0, start)}${opening}${xmlEncode(text)}</${name}>${rest}`
}
