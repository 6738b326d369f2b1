import { BlockList, isIP, isIPv4 } from "node:net"

// Which addresses the agent may fetch from: only those that belong to the public internet. A page that the model was
// told to read must not be able to make it ask the user's router, database or cloud metadata service.

const notPublic = new BlockList()
for (const [network, prefix] of [
  ["0.0.0.0", 8], // this network
  ["10.0.0.0", 8],
  ["100.64.0.0", 10], // carrier-grade NAT
  ["127.0.0.0", 8],
  ["169.254.0.0", 16], // link-local, and where clouds answer for their machines
  ["172.16.0.0", 12],
  ["192.0.0.0", 24],
  ["192.0.2.0", 24], // examples
  ["192.88.99.0", 24],
  ["192.168.0.0", 16],
  ["198.18.0.0", 15], // benchmarks
  ["198.51.100.0", 24],
  ["203.0.113.0", 24],
  ["224.0.0.0", 3], // multicast, reserved, broadcast
] as const)
  notPublic.addSubnet(network, prefix, "ipv4")
for (const [network, prefix] of [
  ["2001::", 23], // tunnels that carry an IPv4 address, and other special uses
  ["2001:db8::", 32],
  ["2002::", 16], // carries an IPv4 address
  ["3fff::", 20],
] as const)
  notPublic.addSubnet(network, prefix, "ipv6")

const global6 = new BlockList()
global6.addSubnet("2000::", 3, "ipv6")
const translated = new BlockList()
translated.addSubnet("64:ff9b::", 96, "ipv6")

export function isPublicAddress(address: string): boolean {
  if (isIPv4(address)) return !notPublic.check(address, "ipv4")
  if (isIP(address) !== 6 || address.includes("%")) return false
  // Networks without IPv4 reach it through these, so what counts is the address in the last 32 bits.
  if (translated.check(address, "ipv6")) return isPublicAddress(lastFourBytes(address))
  return global6.check(address, "ipv6") && !notPublic.check(address, "ipv6")
}

function lastFourBytes(address: string): string {
  if (address.includes(".")) return address.slice(address.lastIndexOf(":") + 1)
  const [high = 0, low = 0] = `0:0:${address.replace("::", ":0:0:")}`
    .split(":")
    .slice(-2)
    .map((part) => parseInt(part, 16))
  return [high >> 8, high & 255, low >> 8, low & 255].join(".")
}

/** Answers all addresses of a name. */
export type Resolve = (name: string) => Promise<readonly string[]>

/** The addresses to connect to. A name counts as public only when all its addresses are. */
export async function publicAddresses(hostname: string, resolve: Resolve): Promise<readonly string[]> {
  const name = hostname.replace(/^\[|\]$/g, "").replace(/\.$/, "")
  const refusal = new Error(
    `${name} is a local or private address. Use browser_open for a development server on this machine.`,
  )
  if (isIP(name)) {
    if (isPublicAddress(name)) return [name]
    throw refusal
  }
  if (/(?:^|\.)localhost$/i.test(name)) throw refusal
  const addresses = await resolve(name).catch(() => [])
  if (addresses.length === 0) throw new Error(`Could not resolve ${name}.`)
  if (!addresses.every(isPublicAddress)) throw refusal
  return addresses
}
