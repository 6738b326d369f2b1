import { xmlAttr, xmlDecode } from "../xml.ts"
import type { PackageTexts } from "./package.ts"

const ADDRESS = /^\S+[.@]\S+$/
const plain = (text: string): string => text.trim().replace(/\/$/, "")

/** The target of a link whose words were its own address, once they are another one. */
export function followedTarget(target: string, former: string, words: string): string | undefined {
  const [before, after] = [plain(former), plain(words)]
  if (!ADDRESS.test(before) || !ADDRESS.test(after)) return undefined
  const at = target.toLowerCase().indexOf(before.toLowerCase())
  return at < 0 ? undefined : target.slice(0, at) + after + target.slice(at + before.length)
}

/** Whether people take the words of a link, or what it leads to, for an address. */
export const isAddressLink = (target: string, former: string, words: string): boolean =>
  ADDRESS.test(plain(former)) || ADDRESS.test(plain(words)) || /^(?:mailto|tel):/i.test(target)

const RELATION = /<(?:\w+:)?Relationship\s[^>]*>/g
const attribute = (name: string) => new RegExp(`(\\s${name}=")([^"]*)(")`)

/** The targets of the links in a part, which stand in another part under an id. */
export function linkTargets(texts: PackageTexts, part: string) {
  const file = part.replace(/([^/]*)$/, "_rels/$1.rels")
  const find = (id: string) =>
    (texts.read(file).match(RELATION) ?? []).find((one) => attribute("Id").exec(one)?.[2] === id)
  return {
    targetOf: (id: string): string => xmlDecode(attribute("Target").exec(find(id) ?? "")?.[2] ?? ""),
    /** A new id for the target. Other links may use the old one. */
    add(like: string, target: string): string {
      const xml = texts.read(file)
      let number = 1
      while (xml.includes(`"link${number}"`)) number++
      const id = `link${number}`
      const relation = find(like)!
        .replace(attribute("Id"), (_, before, __, after) => before + id + after)
        .replace(attribute("Target"), (_, before, __, after) => before + xmlAttr(target) + after)
      texts.write(
        file,
        xml.replace(find(like)!, (own) => own + relation),
      )
      return id
    },
  }
}
