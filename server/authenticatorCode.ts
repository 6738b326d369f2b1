import { createHmac } from "node:crypto"

const stepSeconds = 30
const alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567"

export const timeStep = (now: number): number => Math.floor(now / 1000 / stepSeconds)

/** The six digits that an authenticator app shows for a secret in one time step. */
export function authenticatorCode(secret: Buffer, step: number): string {
  const counter = Buffer.alloc(8)
  counter.writeBigUInt64BE(BigInt(step))
  const digest = createHmac("sha1", secret).update(counter).digest()
  const number = digest.readUInt32BE(digest[digest.length - 1]! & 15) & 0x7fffffff
  return String(number % 1_000_000).padStart(6, "0")
}

/** The form in which people type a secret: base 32 without padding. */
export function toBase32(bytes: Uint8Array): string {
  const bits = Array.from(bytes, (byte) => byte.toString(2).padStart(8, "0")).join("")
  return (bits.match(/.{1,5}/g) ?? []).map((group) => alphabet[Number.parseInt(group.padEnd(5, "0"), 2)]).join("")
}
