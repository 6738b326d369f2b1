/**
 * The addresses that only this application answers. The page has a fixed origin, which makes it a secure context with
 * storage of its own. The browser keeps the private schemes from frames, modules and `fetch`; there
 * "pmr-doc://library/letter" travels as "https://library.pmr-doc.localhost/letter". Everybody else sees the first form.
 */
export const PAGE_ORIGIN = "https://app.pelmora.localhost"

const PRIVATE = /^(pmr-[a-z]+):\/\/([\w.-]+)(\/[\s\S]*)?$/
const TRANSLATED = /^https:\/\/([\w.-]+)\.(pmr-[a-z]+)\.localhost(?::443)?(\/[\s\S]*)?$/

export function toWebAddress(address: string): string {
  const [, scheme, host, rest = "/"] = PRIVATE.exec(address) ?? []
  return scheme ? `https://${host}.${scheme}.localhost${rest}` : address
}

/** Null: the address is not a private one. */
export function toPrivateAddress(address: string): string | null {
  if (PRIVATE.test(address)) return address
  const [, host, scheme, rest = "/"] = TRANSLATED.exec(address) ?? []
  return scheme ? `${scheme}://${host}${rest}` : null
}

/** Lets a content policy admit a private scheme in both of its forms. */
export function translatePolicy(policy: string): string {
  return policy.replace(/(^|[\s;])(pmr-[a-z]+):(?=$|[\s;])/g, "$1$2: https://*.$2.localhost")
}

/** Translates what the browser would otherwise load in vain: frames, and modules of the shared library. */
export function translateHtml(html: string): string {
  return html
    .replaceAll("pmr-doc://lib/", "https://lib.pmr-doc.localhost/")
    .replace(
      /(<iframe\b[^>]*?\ssrc\s*=\s*["']?)(pmr-doc:\/\/[^"'\s>]+)/gi,
      (_, start, address) => start + toWebAddress(address),
    )
}
