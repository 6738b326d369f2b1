/**
 * The addresses that only this application answers. The page has a fixed origin, which makes it a secure context with
 * storage of its own. The browser keeps the private schemes from frames, modules and `fetch`; there
 * "pmr-doc://lib/three.js" travels as "https://lib.pmr-doc.localhost/three.js". Everybody else sees the first form.
 *
 * Each document gets a host, and so an origin, of its own: none may look into another one or into what that one stores.
 */
export const PAGE_ORIGIN = "https://app.pelmora.localhost"

const PRIVATE = /^(pmr-[a-z]+):\/\/([\w.-]+)(\/[\s\S]*)?$/
const TRANSLATED = /^https:\/\/(?:([\da-f.]+)\.)?([\w-]+)\.(pmr-[a-z]+)\.localhost(?::443)?(\/[\s\S]*)?$/
/** Here the first step of a path names a document. */
const DOCUMENT_HOSTS = ["library", "version", "mem"]
const MAX_LABEL_LENGTH = 62

export function toWebAddress(address: string): string {
  const [, scheme, host = "", rest = "/"] = PRIVATE.exec(address) ?? []
  if (!scheme) return address
  return `https://${scheme === "pmr-doc" ? documentLabels(host, rest) : ""}${host}.${scheme}.localhost${rest}`
}

/** Null: the address is not a private one. */
export function toPrivateAddress(address: string): string | null {
  if (PRIVATE.test(address)) return address
  const [, labels, host = "", scheme, rest = "/"] = TRANSLATED.exec(address) ?? []
  if (!scheme) return null
  // A document must not get another one under its own origin.
  const expected = scheme === "pmr-doc" ? documentLabels(host, rest) : ""
  return expected === (labels ? `${labels}.` : "") ? `${scheme}://${host}${rest}` : null
}

/** The document's name in letters that a host may have, as "6c65.7474." */
function documentLabels(host: string, path: string): string {
  if (!DOCUMENT_HOSTS.includes(host)) return ""
  const [, name = ""] = /^\/([^/?#]*)/.exec(path) ?? []
  const bytes = new TextEncoder().encode(decoded(name))
  const digits = Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("")
  return (digits.match(new RegExp(`.{1,${MAX_LABEL_LENGTH}}`, "g")) ?? []).map((label) => `${label}.`).join("")
}

/** The browser may encode more of an address than its writer did. */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** Lets a content policy admit a private scheme in both of its forms. */
export function translatePolicy(policy: string): string {
  return policy.replace(/(^|[\s;])(pmr-[a-z]+):(?=$|[\s;])/g, "$1$2: https://*.$2.localhost")
}

const FRAME_PARTS = /(<iframe\b)|>|(\ssrc\s*=\s*["']?)(pmr-doc:\/\/[^"'\s<>]+)/gi

/** Translates what the browser would otherwise load in vain: frames, and modules of the shared library. */
export function translateHtml(html: string): string {
  const translated = html.replaceAll("pmr-doc://lib/", "https://lib.pmr-doc.localhost/")
  if (!/<iframe\b/i.test(translated)) return translated
  let isInFrameTag = false
  return translated.replace(FRAME_PARTS, (part, frame?: string, attribute?: string, address?: string) => {
    const isSource = isInFrameTag && address !== undefined
    isInFrameTag = frame !== undefined || (isInFrameTag && !isSource && part !== ">")
    return isSource ? attribute + toWebAddress(address) : part
  })
}
