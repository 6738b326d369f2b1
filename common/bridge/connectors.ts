import type { ToolSchema } from "../records/models.ts"
import type { ConnectorAccount } from "../records/terminals.ts"
import { request } from "./kinds.ts"

interface ConnectorStatus {
  readonly id: string
  readonly connected: boolean
}

export const connectors = {
  connectors: {
    status: request<() => { readonly connectors: readonly ConnectorStatus[] }>(),
    statusOne: request<(id: string) => ConnectorStatus>(),
    connect: request<(id: string, label?: string) => unknown>(),
    accounts: request<(id: string) => { readonly accounts: readonly ConnectorAccount[] }>(),
    setDefaultAccount: request<(id: string, connectionId: string) => unknown>(),
    renameAccount: request<(id: string, connectionId: string, label: string | null) => unknown>(),
    deleteAccount: request<(id: string, connectionId: string) => unknown>(),
    toolSchemas:
      request<(ids: readonly string[]) => readonly ToolSchema[] | { readonly tools: readonly ToolSchema[] }>(),
    triggers: request<(id: string) => { readonly triggers: readonly unknown[] }>(),
  },
}
