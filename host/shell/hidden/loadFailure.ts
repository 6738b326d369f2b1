/** A failed load as the browser's makers number it: "ERR_NAME_NOT_RESOLVED" is -105. */
export interface LoadFailure {
  readonly description: string
  readonly code: number
}

const CODES: Readonly<Record<string, number>> = {
  ABORTED: -3,
  FAILED: -2,
  TIMED_OUT: -7,
  BLOCKED_BY_CLIENT: -20,
  BLOCKED_BY_RESPONSE: -27,
  CONNECTION_CLOSED: -100,
  CONNECTION_RESET: -101,
  CONNECTION_REFUSED: -102,
  CONNECTION_FAILED: -104,
  NAME_NOT_RESOLVED: -105,
  INTERNET_DISCONNECTED: -106,
  SSL_PROTOCOL_ERROR: -107,
  ADDRESS_UNREACHABLE: -109,
  TUNNEL_CONNECTION_FAILED: -111,
  CONNECTION_TIMED_OUT: -118,
  CERT_COMMON_NAME_INVALID: -200,
  CERT_DATE_INVALID: -201,
  CERT_AUTHORITY_INVALID: -202,
  INVALID_URL: -300,
  UNKNOWN_URL_SCHEME: -302,
  TOO_MANY_REDIRECTS: -310,
  UNSAFE_PORT: -312,
  EMPTY_RESPONSE: -324,
  HTTP_RESPONSE_CODE_FAILURE: -379,
}

/** What the system calls the failures of our own proxy. */
const SYSTEM_FAILURES: Readonly<Record<string, string>> = {
  EAI_AGAIN: "NAME_NOT_RESOLVED",
  ECONNREFUSED: "CONNECTION_REFUSED",
  ECONNRESET: "CONNECTION_RESET",
  EHOSTUNREACH: "ADDRESS_UNREACHABLE",
  ENETUNREACH: "ADDRESS_UNREACHABLE",
  ENOTFOUND: "NAME_NOT_RESOLVED",
  EREFUSED: "BLOCKED_BY_CLIENT",
  ETIMEDOUT: "CONNECTION_TIMED_OUT",
}

/** The browser only sees that a tunnel has failed; the proxy knows why. */
export function describeFailure(errorText: string, proxyFailure: string | undefined): LoadFailure {
  const name = errorText.replace(/^net::ERR_/, "")
  const isFromProxy = name === "TUNNEL_CONNECTION_FAILED" || name === "EMPTY_RESPONSE"
  const real = (isFromProxy && SYSTEM_FAILURES[proxyFailure ?? ""]) || name
  return { description: `ERR_${real}`, code: CODES[real] ?? -2 }
}
