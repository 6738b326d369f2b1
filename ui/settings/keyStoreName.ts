import { getBridge } from "../bridge.ts"

/** What encrypts the saved keys and passwords, in the words of the user's system. */
export function keyStoreName(platform = getBridge()?.platform): string {
  return platform === "win32" ? "Windows account" : "system's key store"
}
