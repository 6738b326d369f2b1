/** Whether a host of a URL is this computer. Nothing is resolved. */
export function isLoopbackHost(host: string): boolean {
  const name = normalized(host)
  return (
    /^(?:.+\.)?localhost$/.test(name) ||
    /^127\.\d+\.\d+\.\d+$/.test(name) ||
    ["::1", "0:0:0:0:0:0:0:1", "0.0.0.0", "::"].includes(name) ||
    name.startsWith("::ffff:127.")
  )
}

const PRIVATE = [
  // The third one is where clouds answer for their machines.
  /^(?:10|192\.168|169\.254)\./,
  /^172\.(?:1[6-9]|2\d|3[01])\./,
  // The address space that providers share between their customers.
  /^100\.(?:6[4-9]|[7-9]\d|1[01]\d|12[0-7])\./,
  /^f[cd][\da-f]{2}:/,
  /^fe80:/,
  // An IPv4 address inside an IPv6 one would pass the tests above.
  /^::ffff:/,
]

/** Whether a host of a URL is an address in the user's own network, and not this computer. Nothing is resolved. */
export function isPrivateAddress(host: string): boolean {
  const name = normalized(host)
  return !isLoopbackHost(name) && PRIVATE.some((range) => range.test(name))
}

const normalized = (host: string) => host.toLowerCase().replace(/^\[|\]$/g, "")
