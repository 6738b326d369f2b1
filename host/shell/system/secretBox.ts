import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto"
import type { SecretBox } from "../shell.ts"

const VERSION = 1
const NONCE_BYTES = 12
const TAG_BYTES = 16

/** Encrypts with one master key, which lies in the system's key store. */
export function createSecretBox(): SecretBox {
  let masterKey: Buffer | undefined

  function key(): Buffer {
    if (!masterKey) throw new Error("The key store of this computer is not available.")
    return masterKey
  }

  return {
    async prepare() {
      // A store that is locked or missing leaves what is stored untouched; this run just cannot read it.
      masterKey = await readMasterKey().catch(() => undefined)
    },
    available: () => masterKey !== undefined,
    encrypt: (text) => encrypt(text, key()),
    decrypt: (bytes) => decrypt(bytes, key()),
  }
}

async function readMasterKey(): Promise<Buffer> {
  const { AsyncEntry } = await import("@napi-rs/keyring")
  // Without the option a computer without a key store would use the kernel's, which forgets at each restart.
  const entry = new AsyncEntry("Pelmora", "master-key", { linux: { store: "secret-service" } })
  const stored = await entry.getPassword()
  if (stored) return Buffer.from(stored, "base64")
  const fresh = randomBytes(32)
  await entry.setPassword(fresh.toString("base64"))
  return fresh
}

/** The version, the nonce, the tag, then the encrypted text. */
export function encrypt(text: string, key: Uint8Array): Uint8Array {
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv("aes-256-gcm", key, nonce)
  const data = Buffer.concat([cipher.update(text, "utf8"), cipher.final()])
  return Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), data])
}

export function decrypt(bytes: Uint8Array, key: Uint8Array): string {
  if (bytes[0] !== VERSION) throw new Error("This text was encrypted in an unknown way.")
  const nonceEnd = 1 + NONCE_BYTES
  const tagEnd = nonceEnd + TAG_BYTES
  const decipher = createDecipheriv("aes-256-gcm", key, bytes.subarray(1, nonceEnd), { authTagLength: TAG_BYTES })
  decipher.setAuthTag(bytes.subarray(nonceEnd, tagEnd))
  return Buffer.concat([decipher.update(bytes.subarray(tagEnd)), decipher.final()]).toString("utf8")
}
