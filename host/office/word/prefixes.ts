/** The prefixes by which this code knows elements and attributes. */
const usualPrefixes: readonly (readonly [names: RegExp, prefix: string])[] = [
  [/\/wordprocessingml\/(?:2006\/)?main$/, "w"],
  [/\/officeDocument\/(?:2006\/)?relationships$/, "r"],
  [/\/officeDocument\/(?:2006\/)?math$/, "m"],
  [/\/markup-compatibility\/2006$/, "mc"],
]

/** The same part with the prefixes that nearly all programs write. Any other ones would be as right. */
export function withUsualPrefixes(xml: string): string {
  let text = xml
  for (const [, own = "", names = ""] of xml.slice(0, 10_000).matchAll(/\sxmlns(?::([\w.-]+))?="([^"]*)"/g)) {
    const prefix = usualPrefixes.find(([pattern]) => pattern.test(names))?.[1]
    // It may stand for something else here.
    if (!prefix || own === prefix || xml.includes(` xmlns:${prefix}=`)) continue
    const elements = own ? new RegExp(`^(</?)${own}:`) : /^(<\/?)(?=[\w.-]+[\s/>])/
    const attributes = new RegExp(`(\\s(?:xmlns:)?)${own}(?=[:=])`, "g")
    text = text.replace(/<[\w/][^>]*>/g, (tag) => {
      const named = tag.replace(elements, `$1${prefix}:`)
      return own ? named.replace(attributes, `$1${prefix}`) : named.replace(/\sxmlns(?==)/, ` xmlns:${prefix}`)
    })
  }
  return text
}
