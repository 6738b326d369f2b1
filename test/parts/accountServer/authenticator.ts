import { authenticatorCode, timeStep } from "../../../server/authenticatorCode.ts"

/** What an authenticator app shows now for a key that was typed into it. */
export function codeOf(key: string, now: number): string {
  const bits = Array.from(key, (letter) =>
    "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567".indexOf(letter).toString(2).padStart(5, "0"),
  ).join("")
  const secret = Buffer.from((bits.match(/.{8}/g) ?? []).map((byte) => Number.parseInt(byte, 2)))
  return authenticatorCode(secret, timeStep(now))
}
