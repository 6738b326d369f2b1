import type { BrainEntries, BrainEntry, BrainExport } from "../records/brain.ts"
import { get, patch, path, post, query, remove } from "./request.ts"

interface BrainFilters {
  readonly org_id?: string | null
  readonly kind?: string
  readonly status?: string
  readonly q?: string
  readonly tag?: string
}

/** Without a team's id the account's own entries are meant. */
export const brain = {
  brainList: ({ org_id, kind, status, q, tag }: BrainFilters = {}) =>
    get<BrainEntries>(`/v1/brain/entries${query({ org_id, kind, status, q, tag })}`),
  brainCreate: (body?: object) => post<BrainEntry>("/v1/brain/entries", body ?? {}),
  brainGet: (id: string, consulted?: boolean) =>
    get<BrainEntry>(path`/v1/brain/entries/${id}` + query({ consulted: Boolean(consulted) })),
  brainUpdate: (id: string, change?: object) => patch<BrainEntry>(path`/v1/brain/entries/${id}`, change ?? {}),
  brainDelete: (id: string) => remove(path`/v1/brain/entries/${id}`),
  brainSearch: (q?: string, orgId?: string | null, limit?: number, consulted?: boolean) =>
    get<BrainEntries>(
      `/v1/brain/search${query({ org_id: orgId, limit, consulted: Boolean(consulted) }, { q: q ?? "" })}`,
    ),
  brainExport: (orgId?: string | null) => get<BrainExport>(`/v1/brain/export${query({ org_id: orgId })}`),
}
