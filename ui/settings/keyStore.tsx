import { getBridge } from "../bridge.ts"
import { Notice } from "../shell/kit/index.ts"

/** What encrypts the saved keys and passwords, in the words of the user's system. */
export function keyStoreName(platform = getBridge()?.platform): string {
  return platform === "win32" ? "Windows account" : "system's key store"
}

export function NoKeyStore({ what }: { what: "keys" | "passwords" }) {
  return (
    <Notice kind="warn">
      This machine has no OS key store available, so {what} cannot be saved here.
      {getBridge()?.platform === "linux" && " Start GNOME Keyring or KWallet, then open Pelmora again."}
    </Notice>
  )
}
