import { posix } from "node:path"
import { xmlDecode } from "./xml.ts"

/** What one part of an Office file says of another. Programs name the parts as they like, so this is how they are found. */
export interface Relation {
  readonly id: string
  /** Such as "header". */
  readonly kind: string
  /** The name of the other part. */
  readonly target: string
}

/** The part that holds the relations of a part; "" stands for the whole package. */
export const relationsPartOf = (part: string): string =>
  posix.join(posix.dirname(part), "_rels", `${posix.basename(part)}.rels`)

export function relationsIn(xml: string, part: string): Relation[] {
  return (xml.match(/<(?:\w+:)?Relationship\s[^>]*>/g) ?? []).map((tag) => {
    const attribute = (name: string) => xmlDecode(new RegExp(`\\s${name}="([^"]*)"`).exec(tag)?.[1] ?? "")
    return {
      id: attribute("Id"),
      kind: posix.basename(attribute("Type")),
      target: posix.resolve("/", posix.dirname(part), attribute("Target")).slice(1),
    }
  })
}
