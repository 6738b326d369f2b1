import { existsSync } from "node:fs"
import { join } from "node:path"
import { isRecord, type JsonRecord, listOf, recordOf, textOf } from "../../common/json.ts"
import { readJson, writeJson } from "../files/jsonFile.ts"
import { broughtHome } from "./broughtHome.ts"
import type { VaultPlace } from "./notes/vaultFolder.ts"
import { isInside } from "./pathInside.ts"
import { shownVaultName } from "./vaultNames.ts"

export interface VaultEntry {
  readonly id: string
  readonly name: string
  readonly path: string
}

/** What the registry file says, with the entries that can be used. */
export interface MemoryVaultRegistry {
  /** Never empty. The first one is meant when nobody says which. */
  readonly vaults: readonly VaultEntry[]
  /** The vault that is kept in the account too, when it is linked. */
  readonly cloudVaultId: string
}

const CONFIG_FILE = "memory-config.json"
const DEFAULT_ID = "default"
const DEFAULT_NAME = "Memory"

/** Which folders are vaults. The file is the only truth: every question reads it again. */
export class VaultRegistry {
  readonly #dataFolder: string
  readonly #file: string
  #lastRead: JsonRecord = {}

  constructor(dataFolder: string) {
    this.#dataFolder = dataFolder
    this.#file = join(dataFolder, CONFIG_FILE)
  }

  /** The whole file, also what other areas and versions keep in it. */
  readFile(): JsonRecord {
    const isThere = existsSync(this.#file)
    // A file that another program holds says what it said before.
    this.#lastRead = recordOf(readJson(this.#file, isThere ? this.#lastRead : {}))
    const isSetAside = isThere && !existsSync(this.#file)
    const read = broughtHome(this.#lastRead, this.#dataFolder, existsSync)
    const isMoved = isThere && read !== this.#lastRead
    this.#lastRead = read
    if (isMoved || (isSetAside && Object.keys(read).length > 0)) writeJson(this.#file, read)
    return read
  }

  /** Changes some fields and keeps all others. Throws when the file cannot be written. */
  change(fields: JsonRecord): void {
    if (!writeJson(this.#file, { ...this.readFile(), ...fields })) {
      throw new Error("The list of memory vaults could not be saved.")
    }
  }

  read(): MemoryVaultRegistry {
    let file = this.readFile()
    if (listOf(file.vaults).length === 0) {
      // Versions before there were several vaults only knew the folder. It stays where it is.
      const first = { id: DEFAULT_ID, name: DEFAULT_NAME, path: textOf(file.vaultPath) || this.#defaultVaultPath }
      const fields = { vaults: [first], cloudVaultId: DEFAULT_ID }
      writeJson(this.#file, { ...file, ...fields })
      file = { ...file, ...fields }
    }
    const usable = listOf(file.vaults).filter(isRecord).flatMap(readEntry)
    const vaults = usable.length > 0 ? usable : [{ id: DEFAULT_ID, name: DEFAULT_NAME, path: this.#defaultVaultPath }]
    const isNominated = vaults.some(({ id }) => id === file.cloudVaultId)
    return { vaults, cloudVaultId: isNominated ? textOf(file.cloudVaultId) : vaults[0]!.id }
  }

  /** Those whose folders may come back. */
  removedVaults(): readonly VaultEntry[] {
    return listOf(this.readFile().removedVaults).filter(isRecord).flatMap(readEntry)
  }

  /**
   * The vaults that a caller may use: those it names, in its order. None when it names none at all; the first vault when
   * it does not say, or when all that it names are gone.
   */
  vaultsFor(wanted: readonly string[] | string | null | undefined): readonly VaultPlace[] {
    if (Array.isArray(wanted) && wanted.length === 0) return []
    const { vaults } = this.read()
    const ids = new Set(typeof wanted === "string" ? [wanted] : (wanted ?? []))
    const known = [...ids].flatMap((id) => vaults.find((vault) => vault.id === id) ?? [])
    return (known.length > 0 ? known : vaults.slice(0, 1)).map((entry) => this.placeOf(entry, vaults))
  }

  allVaultIds(): readonly string[] {
    return this.read().vaults.map(({ id }) => id)
  }

  /** The vault of this id, or the first one when no id is given. Nothing takes the place of a vault that is gone. */
  vaultDef(id: string | null | undefined): VaultPlace | undefined {
    const { vaults } = this.read()
    const entry = id ? vaults.find((vault) => vault.id === id) : vaults[0]
    return entry && this.placeOf(entry, vaults)
  }

  placeOf(entry: VaultEntry, vaults: readonly VaultEntry[]): VaultPlace {
    const { id, path } = entry
    return { id, name: shownVaultName(entry, vaults), path, isOwn: isInside(this.#dataFolder, path) }
  }

  get #defaultVaultPath(): string {
    return join(this.#dataFolder, "memory")
  }
}

/** Fields that other versions have added stay with the entry. */
function readEntry(entry: JsonRecord): readonly VaultEntry[] {
  const [id, name, path] = [textOf(entry.id), textOf(entry.name) || DEFAULT_NAME, textOf(entry.path)]
  return id && path ? [{ ...entry, id, name, path }] : []
}
