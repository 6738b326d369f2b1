import type { Host } from "../host.ts"
import { readJson, writeJson } from "./jsonFile.ts"

/** `plain` is how older versions wrote a secret; it is read and never written. */
type StoredSecret = { readonly enc?: string; readonly plain?: string }

export interface Secrets {
  /** Null when there is none, or when it cannot be decrypted. */
  getSecret(key: string): string | null
  /** Null or "" deletes the secret. */
  setSecret(key: string, value: string | null): void
}

/** Secrets of the host in `secrets.json`, encrypted with the system's key store. They work once the host is ready. */
export function createSecrets(host: Host): Secrets {
  const path = () => host.dataFile("secrets.json")
  const box = host.shell.secrets
  /** What could not be stored lasts as long as the run. */
  const memSecrets = new Map<string, string>()

  function encrypt(text: string): string | null {
    try {
      return box.available() ? Buffer.from(box.encrypt(text)).toString("base64") : null
    } catch {
      return null
    }
  }

  return {
    getSecret(key) {
      const { enc, plain } = readStored(path())[key] ?? {}
      if (enc === undefined) return plain ?? memSecrets.get(key) ?? null
      try {
        return box.decrypt(Buffer.from(enc, "base64"))
      } catch {
        return null
      }
    },
    setSecret(key, value) {
      const { [key]: _, ...others } = readStored(path())
      const enc = value ? encrypt(value) : null
      const isWritten = writeJson(path(), enc ? { ...others, [key]: { enc } } : others)
      if (value && !(enc && isWritten)) memSecrets.set(key, value)
      else memSecrets.delete(key)
    },
  }
}

function readStored(path: string): Record<string, StoredSecret> {
  const stored = readJson<unknown>(path, {})
  return typeof stored === "object" && stored !== null ? (stored as Record<string, StoredSecret>) : {}
}
