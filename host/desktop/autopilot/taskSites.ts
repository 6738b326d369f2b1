/** A site as a task declares it: "example.com", or narrower, "https://example.com:8443/shop". Null: it is none. */
export function readSite(site: string): URL | null {
  const address = /^https?:\/\//.test(site) ? site : `http://${site}`
  const url = URL.canParse(address) ? new URL(address) : null
  // "bank.example@other.example" would be read as the one and open the other.
  return url?.hostname && !/[@?#\\\s]|\/\.\.?(?:\/|$)|%2e/.test(site) ? url : null
}

/** The site's subdomains belong to it. Scheme, port and path count where it names them. */
export function isOnSite(site: string, address: string): boolean {
  const wanted = readSite(site)
  if (!wanted || !URL.canParse(address)) return false
  const { protocol, hostname, port, pathname } = new URL(address)
  const wantedPort = /^(?:https?:\/\/)?[^/]*:(\d+)(?:\/|$)/.exec(site)?.[1]
  return (
    (wanted.protocol !== "https:" || protocol === "https:") &&
    `.${hostname}`.endsWith(`.${wanted.hostname}`) &&
    (!wantedPort || wantedPort === (port || (protocol === "https:" ? "443" : "80"))) &&
    `${pathname.toLowerCase()}/`.startsWith(`${wanted.pathname.toLowerCase().replace(/\/$/, "")}/`)
  )
}
