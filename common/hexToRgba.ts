/** Takes three or six digits, with or without "#". Any other colour is answered as it is. */
export function hexToRgba(colour: string, alpha: number): string {
  const short = /^#?([\da-f])([\da-f])([\da-f])$/i.exec(colour)
  const digits = short ? short.slice(1).map((digit) => digit + digit) : /^#?(..)(..)(..)$/.exec(colour)?.slice(1)
  if (!digits?.every((pair) => /^[\da-f]{2}$/i.test(pair))) return colour
  return `rgba(${digits.map((pair) => Number.parseInt(pair, 16)).join(", ")}, ${alpha})`
}
