const XML_ENT: Readonly<Record<string, string>> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" }

/** Turns character references and the five named ones into characters, once; unknown ones stay as they are written. */
export function xmlDecode(text: string): string {
  if (!text.includes("&")) return text
  return text.replace(/&(?:#x([0-9a-fA-F]+)|#([0-9]+)|([a-zA-Z]+));/g, (written, hexadecimal, decimal, name) => {
    if (name) return Object.hasOwn(XML_ENT, name) ? XML_ENT[name]! : written
    const code = hexadecimal ? Number.parseInt(hexadecimal, 16) : Number(decimal)
    return code >= 1 && code <= 0x10ffff ? String.fromCodePoint(code) : written
  })
}

/** For the content of an element. */
export const xmlEncode = (text: string): string =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;")

/** For an attribute in double quotes. */
export const xmlAttr = (text: string): string => xmlEncode(text).replaceAll('"', "&quot;")

/** XML has no way to write these, not even as references. */
export const stripInvalidXmlChars = (text: string): string =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it takes out
  text.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]/g, "")
