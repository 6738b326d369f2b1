import { MAX_LABEL_LENGTH } from "../../../common/comparedLabel.ts"
import { attempt, messageOf } from "../../../common/failure.ts"
import type { HostResult } from "../../../common/records/account.ts"
import type { SavedSignInListing, SignInInput } from "../../../common/records/credentials.ts"
import { HandedOut } from "../handedOut.ts"
import { idFor } from "../names.ts"
import type { Sealer } from "../sealer.ts"
import { type SavedSignIn, type SignIns, signInFile } from "./signInFile.ts"
import { hasSecretRef, normalizeName, SECRET_RE, SecretRefusal, signInReference } from "./signInReferences.ts"

const MAX_VALUE_LEN = 2000
const MAX_SECRETS = 50

/** Passwords that the agent may type without ever seeing them. No answer to the page holds one. */
export interface SecretsVault {
  available(): boolean
  list(): SavedSignInListing[]
  names(): string[]
  has(name: string): boolean
  save(input: SignInInput): HostResult<{ readonly secret: SavedSignInListing }>
  remove(name: string): HostResult
  /** Fills in the references of a text that is about to be typed; a refusal throws a `SecretRefusal`. */
  expand(text: string, target: { readonly windowTitle?: string }): { readonly text: string; readonly used: string[] }
  /** Puts references in the place of all passwords that were saved or typed in this run. */
  redact<T>(input: T): T
}

interface VaultOptions {
  readonly path: () => string
  readonly sealer: Sealer
}

export function createVault({ path, sealer }: VaultOptions): SecretsVault {
  const file = signInFile(path)
  const handedOut = new HandedOut(signInReference)

  function encrypt(value: string, what: string): string {
    try {
      return sealer.seal(value)
    } catch (error) {
      throw new Error(`The ${what} could not be encrypted: ${messageOf(error)}`)
    }
  }

  function write(items: SignIns): void {
    try {
      file.write(items)
    } catch (error) {
      throw new Error(`The saved sign-ins could not be changed: ${messageOf(error)}`)
    }
  }

  function publicOf(name: string, item: SavedSignIn): SavedSignInListing {
    const { label, scope = "", updatedAt = 0, lastUsedAt = 0, uses = 0, lastWindow = "", userEnc } = item
    return { name, label: label || name, username: usernameIn(userEnc), scope, updatedAt, lastUsedAt, uses, lastWindow }
  }

  function usernameIn(userEnc: string | undefined): string {
    if (!userEnc || !sealer.available()) return ""
    try {
      return sealer.open(userEnc)
    } catch {
      return ""
    }
  }

  function save({ name = "", value, username, label, scope }: SignInInput): { secret: SavedSignInListing } {
    const items = file.read()
    const labels = new Map([...items].map(([known, item]) => [known, item.label || known]))
    const id = normalizeName(name) || idFor(label ?? "", labels)
    if (!id) throw new Error("Say what this sign-in is for — a site or app name.")
    const known = items.get(id)
    if (!known && items.size >= MAX_SECRETS) throw new Error(`That is more than ${MAX_SECRETS} saved sign-ins.`)
    if (!known && !value) throw new Error("A new sign-in needs a password.")
    const now = Date.now()
    const { userEnc, ...rest } = known ?? { createdAt: now, uses: 0 }
    const password = value ? { enc: encryptedPassword(value) } : {}
    const user = username === undefined ? userEnc : encryptedUsername(username)
    const item: SavedSignIn = {
      ...rest,
      ...password,
      ...(user ? { userEnc: user } : {}),
      ...(label === undefined ? {} : { label: label.slice(0, MAX_LABEL_LENGTH) }),
      ...(scope === undefined ? {} : { scope: scope.trim().slice(0, 80) }),
      updatedAt: now,
    }
    if (value) handedOut.add(value, id)
    write(new Map(items).set(id, item))
    return { secret: publicOf(id, item) }
  }

  function encryptedPassword(value: string): string {
    if (!sealer.available())
      throw new Error("This machine has no OS key store available, so a password cannot be saved.")
    if (value.length > MAX_VALUE_LEN) throw new Error(`That value is longer than ${MAX_VALUE_LEN} characters.`)
    return encrypt(value, "password")
  }

  function encryptedUsername(username: string): string {
    if (!username) return ""
    if (!sealer.available())
      throw new Error("This machine has no OS key store available, so a sign-in cannot be saved.")
    return encrypt(username, "username")
  }

  function remove(name: string): object {
    const items = new Map(file.read())
    if (!items.delete(normalizeName(name))) throw new Error("No saved sign-in by that name.")
    write(items)
    return {}
  }

  function noteUse(names: readonly string[], windowTitle: string): void {
    const items = new Map(file.read())
    for (const name of names) {
      const item = items.get(name)
      if (!item) continue
      const lastWindow = windowTitle.slice(0, 80)
      items.set(name, { ...item, uses: (item.uses ?? 0) + 1, lastUsedAt: Date.now(), lastWindow })
    }
    try {
      file.write(items)
    } catch {
      // The use happened either way.
    }
  }

  /** The value that a reference stands for. */
  function valueFor(items: SignIns, spelled: string, wantsUsername: boolean, windowTitle: string): string {
    const name = normalizeName(spelled)
    const item = items.get(name)
    if (!item) {
      const saved = [...items.keys()].sort().join(", ")
      const hint = saved ? `Saved: ${saved}.` : "Ask the user for one with request_sign_in."
      throw new SecretRefusal(`there is no saved sign-in named "${spelled}". ${hint}`)
    }
    const scope = item.scope?.trim()
    if (scope && !windowTitle.toLowerCase().includes(scope.toLowerCase())) {
      const target = windowTitle ? `"${windowTitle}"` : "a window that could not be identified"
      throw new SecretRefusal(
        `the saved sign-in "${name}" is only used on ${scope}, and this step targets ${target}. Focus the right window first, or ask the user to allow it anywhere (Settings, Saved sign-ins).`,
      )
    }
    if (!sealer.available()) throw new SecretRefusal(`the saved sign-in "${name}" cannot be read on this machine.`)
    const enc = wantsUsername ? item.userEnc : item.enc
    if (!enc) {
      throw new SecretRefusal(
        wantsUsername
          ? `no username was saved for "${name}" — only a password. Type the username yourself or ask the user for it.`
          : `the saved sign-in "${name}" has no password stored.`,
      )
    }
    const value = decryptOrRefuse(name, enc)
    // Usernames are often ordinary words; scrubbing them would alter text that has nothing to do with them.
    if (!wantsUsername) handedOut.add(value, name)
    return value
  }

  function decryptOrRefuse(name: string, enc: string): string {
    let value: string
    try {
      value = sealer.open(enc)
    } catch {
      throw new SecretRefusal(`the saved sign-in "${name}" could not be decrypted; the user re-enters it in Settings.`)
    }
    if (!value) throw new SecretRefusal(`the saved sign-in "${name}" is empty.`)
    return value
  }

  return {
    available: sealer.available,
    list: () => [...file.read()].map(([name, item]) => publicOf(name, item)).sort((a, b) => (a.name < b.name ? -1 : 1)),
    names: () => [...file.read().keys()].sort(),
    has: (name) => file.read().has(normalizeName(name)),
    save: (input) => attempt(() => save(input)),
    remove: (name) => attempt(() => remove(name)),
    expand(text, { windowTitle = "" }) {
      if (!hasSecretRef(text)) return { text, used: [] }
      const items = file.read()
      const used = new Set<string>()
      const filled = text.replace(SECRET_RE, (_reference, spelled: string, suffix?: string) => {
        const value = valueFor(items, spelled, suffix !== undefined, windowTitle)
        used.add(normalizeName(spelled))
        return value
      })
      noteUse([...used], windowTitle)
      return { text: filled, used: [...used] }
    },
    redact: (input) => handedOut.redact(input),
  }
}
