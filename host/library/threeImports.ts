import DOC_LIB_MANIFEST from "../doc-lib/MANIFEST.json" with { type: "json" }

const LIBRARY = "pmr-doc://lib/three/"
const THREE_ADDONS: ReadonlySet<string> = new Set(DOC_LIB_MANIFEST.three.addons)

/** Public networks that serve published packages by their names. */
const CDN_HOSTS = ["unpkg\\.com", "cdn\\.jsdelivr\\.net/npm", "esm\\.sh", "cdn\\.skypack\\.dev", "esm\\.run"].join("|")
const THREE_CDN_RE = new RegExp(`https?://(?:${CDN_HOSTS})/three(?![\\w.-])(?:@[^/"'\`\\s]+)?(/[^"'\`\\s)\\\\]*)?`, "g")
const THREE_CORE_RE = /^\/build\/three(?:\.module)?(?:\.min)?\.js$/
const JSM_PREFIX = "/examples/jsm/"

/**
 * Models write 3D scenes that load the library "three" from a public network. Documents reach none, but the application
 * ships the library, so those addresses are turned into its own.
 */
export function rewriteVendoredCdnImports(html: string): string {
  if (!html.includes("three")) return html
  return html.replace(THREE_CDN_RE, (address, path?: string) => vendoredThreeUrl(path) ?? address)
}

/** Null: that part of the library is not shipped. */
function vendoredThreeUrl(path: string | undefined): string | null {
  if (!path || THREE_CORE_RE.test(path)) return `${LIBRARY}three.module.min.js`
  if (!path.startsWith(JSM_PREFIX)) return null
  const addon = path.slice(JSM_PREFIX.length)
  return addon === "" || THREE_ADDONS.has(addon) ? `${LIBRARY}addons/${addon}` : null
}
