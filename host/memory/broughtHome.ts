import { basename, dirname, join, resolve } from "node:path"
import { isRecord, type JsonRecord, listOf, textOf } from "../../common/json.ts"
import { isInside, pathInside } from "./pathInside.ts"

/** The vaults that lie in a data folder, and the names that such a folder has had. */
const OWN_VAULT = /^(.*[\\/])(Pelmora React[^\\/]*|pelmora)[\\/](memory|memory-vaults[\\/][^\\/]+)[\\/]?$/

/**
 * The list of vaults as it reads in this data folder, which may be a copy of the one in which it was written, or the
 * same one in another place: vaults inside a data folder go with it, those that the user has picked stay where they are.
 */
export function broughtHome(file: JsonRecord, dataFolder: string, isThere: (path: string) => boolean): JsonRecord {
  const written = textOf(file.dataFolder)
  if (written === dataFolder) return file
  const vaults = listOf(file.vaults)
  const taken = new Set(vaults.map((vault) => isRecord(vault) && resolve(textOf(vault.path))))
  const move = (path: string): string => {
    if (!path || isInside(dataFolder, path)) return path
    const way = written ? pathInside(written, path) : wayIntoUnnamed(path, dataFolder)
    const here = way && join(dataFolder, way)
    // Older lists do not say where they were written. What is not here was never copied.
    return here && !taken.has(here) && (written || isThere(here)) ? here : path
  }
  const moved = (field: string) =>
    file[field] !== undefined && {
      [field]: listOf(file[field]).map((vault) =>
        isRecord(vault) ? { ...vault, path: move(textOf(vault.path)) } : vault,
      ),
    }
  return {
    ...file,
    dataFolder,
    ...(file.vaultPath === undefined ? {} : { vaultPath: move(textOf(file.vaultPath)) }),
    ...moved("vaults"),
    ...moved("removedVaults"),
  }
}

function wayIntoUnnamed(path: string, dataFolder: string): string | undefined {
  const [, above = "", name, way] = OWN_VAULT.exec(path) ?? []
  // Anybody may call a folder of their own "pelmora"; the old data folder lay in the configuration folder.
  if (name === "pelmora" && basename(above) !== basename(dirname(dataFolder))) return undefined
  return way
}
