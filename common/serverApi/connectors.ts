import { get, patch, path, post, query, remove } from "./request.ts"

/** Connected apps and the text rewriter: the host's own tools call them, the page cannot. */
export const connectors = {
  connectorsStatus: () => get("/v1/connectors"),
  connectorStatus: (id: string) => get(path`/v1/connectors/${id}/status`),
  connectorConnect: (id: string, label?: string | null) =>
    post(path`/v1/connectors/${id}/connect`, { label: label ?? null }),
  connectorAccounts: (id: string) => get(path`/v1/connectors/${id}/accounts`),
  connectorSetDefaultAccount: (id: string, connectionId: string) =>
    post(path`/v1/connectors/${id}/accounts/${connectionId}/default`),
  connectorRenameAccount: (id: string, connectionId: string, label?: string | null) =>
    patch(path`/v1/connectors/${id}/accounts/${connectionId}`, { label: label ?? null }),
  connectorDeleteAccount: (id: string, connectionId: string) =>
    remove(path`/v1/connectors/${id}/accounts/${connectionId}`),
  connectorTools: (ids?: string | readonly string[]) =>
    get(`/v1/connectors/tools${query({ ids: typeof ids === "string" ? ids : ids?.join(",") })}`),
  connectorExecute: (tool: string, args?: object) => post("/v1/connectors/execute", { tool, arguments: args ?? {} }),
  connectorTriggers: (id: string) => get(path`/v1/connectors/${id}/triggers`),
  /** Charged by the word: ask for one round at a time. */
  humanizerRewrite: ({ text, original, temperature }: { text: string; original: string; temperature?: number }) =>
    post("/v1/humanizer/rewrite", { text, original, temperature }),
}
