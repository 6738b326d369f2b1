import type { SecretBox } from "../shell/shell.ts"

/** The system's key store, for texts that lie in files. */
export interface Sealer {
  available(): boolean
  /** May throw. */
  seal(text: string): string
  /** May throw. */
  open(sealed: string): string
}

export const createSealer = (box: Pick<SecretBox, "available" | "encrypt" | "decrypt">): Sealer => ({
  available() {
    try {
      return box.available()
    } catch {
      return false
    }
  },
  seal: (text) => Buffer.from(box.encrypt(text)).toString("base64"),
  open: (sealed) => box.decrypt(Buffer.from(sealed, "base64")),
})
