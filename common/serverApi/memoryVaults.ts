import { fullQuery, get, path, post, put, query, remove } from "./request.ts"

interface SearchOptions {
  readonly type?: string
  readonly scope?: string
  readonly limit?: number
}

interface RecallOptions {
  readonly projectId?: string
  readonly query?: string
  readonly budgetTokens?: number
}

/** Only the host's mirror of the vaults calls these. */
export const memoryVaults = {
  memoryVaults: (orgId?: string | null) => get(`/v1/memory/vaults${query({ org_id: orgId })}`),
  /** A workspace that has the slug already answers that vault. */
  memoryCreateVault: (body?: object) => post("/v1/memory/vaults", body ?? {}),
  memoryGetVault: (id: string) => get(path`/v1/memory/vaults/${id}`),
  memoryDeleteVault: (id: string) => remove(path`/v1/memory/vaults/${id}`),
  memoryNotes: (id: string) => get(path`/v1/memory/vaults/${id}/notes`),
  memoryGetNote: (id: string, name: string) => get(path`/v1/memory/vaults/${id}/notes/${name}`),
  memoryPutNote: (id: string, body?: object) => put(path`/v1/memory/vaults/${id}/notes`, body ?? {}),
  memoryDeleteNote: (id: string, name: string, baseRevision?: number | null) =>
    remove(
      path`/v1/memory/vaults/${id}/notes/${name}` +
        (baseRevision === undefined || baseRevision === null ? "" : fullQuery({ base_revision: baseRevision })),
    ),
  memorySync: (id: string, body?: object) => post(path`/v1/memory/vaults/${id}/sync`, body ?? {}),
  memoryChanges: (id: string, sinceSeq?: number) =>
    get(path`/v1/memory/vaults/${id}/changes` + fullQuery({ since_seq: sinceSeq ?? 0 })),
  memorySearch: (id: string, q?: string, { type, scope, limit }: SearchOptions = {}) =>
    get(path`/v1/memory/vaults/${id}/search` + query({ type, scope, limit }, { q: q ?? "" })),
  memoryRecall: (id: string, options: RecallOptions = {}) =>
    get(
      path`/v1/memory/vaults/${id}/recall` +
        query({ project_id: options.projectId, q: options.query, budget_tokens: options.budgetTokens }),
    ),
}
