/** What people see of a text's look, by the element that says so. Languages and the like are none of it. */
const names: Readonly<Record<string, string>> = {
  b: "bold",
  i: "italic",
  u: "underlined",
  strike: "struck through",
  vertAlign: "raised or lowered",
  highlight: "highlighted",
  color: "coloured",
  smallCaps: "small capitals",
  rStyle: "",
}

const looksIn = (rPr: string): string[] =>
  Array.from(rPr.matchAll(/<w:(\w+)(?:\s[^>]*?w:val="([^"]*)")?[^>]*>/g), ([, element = "", value = ""]) =>
    /^(?:0|false|off|none|auto|baseline)$/.test(value) || !Object.hasOwn(names, element) ? "" : names[element] || value,
  ).filter(Boolean)

export const KEPT_BY = "Such words stay what they are when they are replaced alone first, and then the text around them"

/** Names the words of a replaced text that looked otherwise than the new one does. "" when there were none. */
export function lostLooks(old: readonly (readonly [rPr: string, text: string])[], rPr: string): string {
  const own = new Set(looksIn(rPr))
  const lost = old.flatMap(([former, text]) => {
    const looks = looksIn(former).filter((look) => !own.has(look))
    return looks.length > 0 && /[\p{L}\p{N}]/u.test(text) ? [`"${text.trim().slice(0, 60)}" (${looks.join(", ")})`] : []
  })
  return lost.length === 0
    ? ""
    : `these words stood out from their text, and what replaces them does not: ${lost.join(", ")}. Tell the user, or set it again with a script. ${KEPT_BY}`
}
