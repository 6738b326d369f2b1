import { recordOf } from "../../../common/json.ts"
import type { SavedKeyGroupListing } from "../../../common/records/credentials.ts"
import { type OwnerFile, ownerFile } from "../ownerFile.ts"

/** One saved variable. Its value exists only in its encrypted form. */
export interface SavedKey {
  readonly enc?: string
  readonly tail?: string
  readonly createdAt?: number
  readonly updatedAt?: number
  readonly uses?: number
  readonly lastUsedAt?: number
}

/** The keys of one app or service, and the host that they may be sent to. */
export interface SavedKeyGroup {
  readonly label?: string
  readonly host?: string
  readonly provider?: string
  readonly createdAt?: number
  readonly updatedAt?: number
  /** A variable may be called "constructor", so these are no plain objects. */
  readonly vars: ReadonlyMap<string, SavedKey>
}

export type KeyGroups = ReadonlyMap<string, SavedKeyGroup>

export const keyFile = (path: () => string): OwnerFile<KeyGroups> => ownerFile(path, { decode, encode })

function decode(json: unknown): KeyGroups {
  const groups = Object.entries(recordOf(recordOf(json).groups))
  return new Map(
    groups.map(([id, group]) => {
      const { vars, ...rest } = recordOf(group)
      // Only this application writes the file, and every reader copes with a missing field.
      return [id, { ...rest, vars: new Map(Object.entries(recordOf(vars) as Record<string, SavedKey>)) }]
    }),
  )
}

const encode = (groups: KeyGroups) => ({
  version: 1,
  groups: Object.fromEntries(
    [...groups].map(([id, group]) => [id, { ...group, vars: Object.fromEntries(group.vars) }]),
  ),
})

export const countKeys = (groups: KeyGroups) => [...groups.values()].reduce((sum, group) => sum + group.vars.size, 0)

export const namesIn = (groups: KeyGroups): string[] =>
  [...groups.values()].flatMap((group) => [...group.vars.keys()]).sort()

/** A variable name stands in one group at most, since all of them share a command's environment. */
export function holderOf(groups: KeyGroups, name: string): { id: string; group: SavedKeyGroup } | null {
  for (const [id, group] of groups) if (group.vars.has(name)) return { id, group }
  return null
}

export const labelOf = (id: string, group: SavedKeyGroup): string => group.label || id

export const labelsOf = (groups: KeyGroups): ReadonlyMap<string, string> =>
  new Map([...groups].map(([id, group]) => [id, labelOf(id, group)]))

export const listingOf = (
  id: string,
  group: SavedKeyGroup,
  isReadable: (key: SavedKey) => boolean,
): SavedKeyGroupListing => ({
  id,
  label: labelOf(id, group),
  host: group.host ?? "",
  provider: group.provider ?? "",
  createdAt: group.createdAt ?? 0,
  updatedAt: group.updatedAt ?? 0,
  vars: [...group.vars.keys()].sort().map((name) => {
    const key = group.vars.get(name) ?? {}
    const { tail = "", updatedAt = 0, lastUsedAt = 0, uses = 0 } = key
    return { name, tail, updatedAt, lastUsedAt, uses, isUnreadable: !isReadable(key) }
  }),
})
