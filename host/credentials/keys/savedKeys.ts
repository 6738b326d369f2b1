import { MAX_LABEL_LENGTH } from "../../../common/comparedLabel.ts"
import { attempt, messageOf } from "../../../common/failure.ts"
import { isProvider, PROVIDERS, providerIds } from "../../../common/models/providers.ts"
import type { HostResult } from "../../../common/records/account.ts"
import type {
  KeyImportResult,
  KeyImportTarget,
  SavedKeyGroupInput,
  SavedKeyGroupListing,
} from "../../../common/records/credentials.ts"
import { HandedOut } from "../handedOut.ts"
import type { Secret } from "../hiddenText.ts"
import { hostFromValue, idFor, isAddressName, isBeside, isKeyName, isSlug, isVarName, normalizeHost } from "../names.ts"
import type { Sealer } from "../sealer.ts"
import { worthRedacting } from "../worthRedacting.ts"
import { type EnvLine, filledIn, parseDotEnv } from "./dotEnv.ts"
import {
  countKeys,
  listingOf as describeGroup,
  holderOf,
  type KeyGroups,
  keyFile,
  labelOf,
  labelsOf,
  namesIn,
  type SavedKey,
  type SavedKeyGroup,
} from "./keyGroups.ts"
import { type Destination, expandKeys, keyReference } from "./keyReferences.ts"

const MAX_VALUE_LEN = 20_000
const MAX_VARS = 200
const MAX_GROUPS = 40

type GroupAnswer = HostResult<{ readonly group: SavedKeyGroupListing }>

/** The user's API keys: named variables in groups, encrypted, and shown by name and last characters alone. */
export interface SavedKeys {
  available(): boolean
  list(): SavedKeyGroupListing[]
  names(): string[]
  saveGroup(input: SavedKeyGroupInput): GroupAnswer
  setVar(key: { readonly group: string; readonly name: string; readonly value: string }): GroupAnswer
  removeVar(name: string): HostResult
  removeGroup(id: string): HostResult
  importVars(lines: KeyImportTarget & { readonly text: string }): HostResult<KeyImportResult>
  /** Every readable variable, for the environment of a command. */
  values(): Record<string, string>
  /** Fills in the references of a text that is about to be sent to `host`; a refusal throws its sentence. */
  expand(text: string, destination?: Destination): { readonly text: string; readonly used: string[] }
  /** Puts references in the place of all values that are saved, or were in this run. */
  redact<T>(input: T): T
  /** What `redact` looks for, for texts that are to be cut or numbered. */
  secrets(): readonly Secret[]
  groups(): KeyGroups
  /** Null when the value cannot be decrypted. */
  readValue(key: SavedKey | undefined): string | null
}

interface SavedKeysOptions {
  readonly path: () => string
  readonly sealer: Sealer
  /** Told the group in which a value was saved. */
  readonly onValueSaved: (groupId: string) => void
}

export function createSavedKeys({ path, sealer, onValueSaved }: SavedKeysOptions): SavedKeys {
  const file = keyFile(path)
  const handedOut = new HandedOut(keyReference)

  const remember = (value: string, name: string) => {
    if (worthRedacting(value, name)) handedOut.add(value, name)
  }

  function readValue(key: SavedKey | undefined): string | null {
    if (!key?.enc || !sealer.available()) return null
    try {
      return sealer.open(key.enc) || null
    } catch {
      return null
    }
  }

  const listingOf = (id: string, group: SavedKeyGroup) =>
    describeGroup(id, group, (key) => !sealer.available() || readValue(key) !== null)

  function write(groups: KeyGroups): void {
    try {
      file.write(groups)
    } catch (error) {
      throw new Error(`The saved keys could not be changed: ${messageOf(error)}`)
    }
  }

  function saveGroup(input: SavedKeyGroupInput): { group: SavedKeyGroupListing } {
    const groups = file.read()
    const id = idOf(input, groups)
    if (!id) throw new Error("Give this set of keys a name — the app or service they are for.")
    const known = groups.get(id)
    if (!known && groups.size >= MAX_GROUPS) throw new Error(`That is more than ${MAX_GROUPS} sets of keys.`)
    const now = Date.now()
    const group: SavedKeyGroup = {
      createdAt: now,
      vars: new Map(),
      ...known,
      ...(input.label === undefined ? {} : { label: input.label.slice(0, MAX_LABEL_LENGTH) }),
      ...(input.host === undefined ? {} : { host: normalizeHost(input.host) }),
      ...(input.provider === undefined ? {} : providerFields(input.provider)),
      updatedAt: now,
    }
    write(new Map(groups).set(id, group))
    return { group: listingOf(id, group) }
  }

  function setVar(key: { group: string; name: string; value: string }): { group: SavedKeyGroupListing } {
    const name = key.name.trim()
    if (!isVarName(name)) {
      throw new Error(
        `"${key.name}" is not a usable variable name — letters, digits and underscores, not starting with a digit.`,
      )
    }
    if (!key.value) throw new Error(`Paste the value for ${name}.`)
    if (!sealer.available()) throw new Error("This machine has no OS key store available, so a key cannot be saved.")
    if (key.value.length > MAX_VALUE_LEN) throw new Error(`That value is longer than ${MAX_VALUE_LEN} characters.`)
    if (key.value.includes("\0")) throw new Error(`The value of ${name} is damaged: it holds a zero character.`)
    const groups = file.read()
    const id = groups.has(key.group) ? key.group : idFor(key.group, labelsOf(groups))
    const group = groups.get(id)
    if (!group) throw new Error("Save the app these keys belong to first.")
    const holder = holderOf(groups, name)
    if (holder && holder.id !== id) {
      throw new Error(
        `${name} is already saved under ${labelOf(holder.id, holder.group)}. A variable name can only mean one thing — rename one of them.`,
      )
    }
    if (!holder && countKeys(groups) >= MAX_VARS) throw new Error(`That is more than ${MAX_VARS} saved keys.`)
    const now = Date.now()
    const saved: SavedKey = {
      createdAt: now,
      uses: 0,
      ...group.vars.get(name),
      enc: encrypt(key.value),
      tail: key.value.slice(-4),
      updatedAt: now,
    }
    const changed = { ...group, updatedAt: now, vars: new Map(group.vars).set(name, saved) }
    write(new Map(groups).set(id, changed))
    onValueSaved(id)
    remember(key.value, name)
    return { group: listingOf(id, changed) }
  }

  function encrypt(value: string): string {
    try {
      return sealer.seal(value)
    } catch (error) {
      throw new Error(`That key could not be encrypted: ${messageOf(error)}`)
    }
  }

  function removeVar(name: string): object {
    const groups = file.read()
    const holder = holderOf(groups, name.trim())
    if (!holder) throw new Error("No saved key by that name.")
    const vars = new Map(holder.group.vars)
    vars.delete(name.trim())
    write(new Map(groups).set(holder.id, { ...holder.group, updatedAt: Date.now(), vars }))
    return {}
  }

  function removeGroup(id: string): object {
    const groups = new Map(file.read())
    if (!groups.delete(id)) throw new Error("No saved app by that name.")
    write(groups)
    return {}
  }

  function importVars({
    group = "",
    label = "",
    host = "",
    text,
  }: KeyImportTarget & { text: string }): KeyImportResult {
    const written = parseDotEnv(text)
    if (written.length === 0) throw new Error("No KEY=value lines found in that text.")
    const target = { id: group, label: label || group }
    const groups = file.read()
    const known = [...(groups.get(idOf(target, groups))?.vars ?? [])].flatMap(([name, key]) => {
      const value = readValue(key)
      return value === null ? [] : [[name, value] as const]
    })
    const lines = filledIn(written, known)
    const scope = normalizeHost(host) || lines.map((line) => hostFromValue(line.value)).find(Boolean)
    const { id } = saveGroup({ ...target, ...(scope ? { host: scope } : {}) }).group
    const saved: string[] = []
    const skipped: { name: string; reason: string }[] = []
    const isNew = ({ name, value }: EnvLine) =>
      value !== "" && isKeyName(name) && readValue(holderOf(groups, name)?.group.vars.get(name)) !== value
    const others = [...groups].flatMap(([other, { vars }]) => (other === id ? [] : [...vars.keys()].filter(isKeyName)))
    for (const { name, value } of lines) {
      // With the address of another account, a saved key would be sent there.
      const isOwn = !isAddressName(name) || !lines.some((line) => isNew(line) && isBeside(name, line.name))
      const key = isOwn ? undefined : others.find((other) => isBeside(name, other))
      const answer = attempt(() => {
        if (key)
          throw new Error(
            `${name} may belong to another account than the saved ${key}. If it is the same one, add it by hand.`,
          )
        return setVar({ group: id, name, value })
      })
      if (answer.ok) saved.push(name)
      else skipped.push({ name, reason: answer.error })
    }
    const listed = file.read().get(id)
    if (saved.length === 0 || !listed) throw new Error(skipped[0]?.reason ?? "Nothing in that file could be saved.")
    return { group: listingOf(id, listed), saved, skipped }
  }

  /** For the list in the settings. */
  function noteUse(names: readonly string[]): void {
    const groups = new Map(file.read())
    for (const name of names) {
      const holder = holderOf(groups, name)
      const key = holder?.group.vars.get(name)
      if (!holder || !key) continue
      const used = { ...key, uses: (key.uses ?? 0) + 1, lastUsedAt: Date.now() }
      groups.set(holder.id, { ...holder.group, vars: new Map(holder.group.vars).set(name, used) })
    }
    try {
      file.write(groups)
    } catch {
      // A use is never refused over its bookkeeping.
    }
  }

  function values(): Record<string, string> {
    const values: Record<string, string> = {}
    if (!sealer.available()) return values
    for (const group of file.read().values()) {
      for (const [name, key] of group.vars) {
        const value = readValue(key)
        // With a zero in its environment no program starts.
        if (value === null || value.includes("\0")) continue
        values[name] = value
        remember(value, name)
      }
    }
    return values
  }

  let isLoaded = false
  /** A key may also come back from a file that it has stood in since before this run. */
  function allHandedOut(): HandedOut {
    if (!isLoaded && sealer.available()) {
      isLoaded = true
      values()
    }
    return handedOut
  }

  return {
    available: sealer.available,
    readValue,
    groups: () => file.read(),
    list: () =>
      [...file.read()].map(([id, group]) => listingOf(id, group)).sort((a, b) => a.label.localeCompare(b.label)),
    names: () => namesIn(file.read()),
    saveGroup: (input) => attempt(() => saveGroup(input)),
    setVar: (key) => attempt(() => setVar(key)),
    removeVar: (name) => attempt(() => removeVar(name)),
    removeGroup: (id) => attempt(() => removeGroup(id)),
    importVars: (lines) => attempt(() => importVars(lines)),
    values,
    expand(text, destination = {}) {
      const { text: filled, used } = expandKeys(text, destination, {
        groups: () => file.read(),
        handOut(name, key) {
          const value = readValue(key)
          if (value !== null) remember(value, name)
          return value
        },
      })
      if (used.length > 0) noteUse(used)
      return { text: filled, used }
    },
    redact: (input) => allHandedOut().redact(input),
    secrets: () => allHandedOut().secrets,
  }
}

const idOf = ({ id, label = "" }: SavedKeyGroupInput, groups: KeyGroups): string =>
  isSlug(id) ? id : idFor(label, labelsOf(groups))

function providerFields(provider: string): Pick<SavedKeyGroup, "provider" | "host"> {
  if (!provider) return { provider: "" }
  if (isProvider(provider)) return { provider, host: PROVIDERS[provider].host }
  throw new Error(`"${provider}" is not a provider I can run models on. Use ${providerIds.join(" or ")}.`)
}
