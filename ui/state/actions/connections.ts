import type { HostResult } from "../../../common/records/account.ts"
import type { McpServerInput } from "../../../common/records/credentials.ts"
import type { Slice } from "../slice.ts"

/** Command-line tools, connected apps, tool servers and own keys. */
export interface ConnectionActions {
  refreshCliSetup: () => Promise<void>
  connectCli: (id: string) => void
  loginCli: (id: string) => void
  cancelCli: (id: string) => void
  /** Asks a model how to repair a failed set-up. */
  diagnoseSetup: (id: string) => Promise<void>
  openSetupUrl: (url: string) => void
  setClaudeFastMode: (on: boolean) => void
  markCliModelUnavailable: (engine: string, modelId?: string | null) => void
  retryCliTurn: (chatId: string, messageId: string) => void
  recoverCli: (chatId: string, messageId: string) => void

  refreshPmrMcp: () => Promise<void>
  connectPmrMcp: (server: McpServerInput) => Promise<HostResult>
  disconnectPmrMcp: (name: string) => Promise<void>
  refreshConnectorStatus: () => Promise<void>
  /** Answers before the sign-in in the browser is complete; `connectorStatus` tells when it is. */
  connectConnector: (id: string, label?: string) => Promise<HostResult>
  refreshByoModels: () => Promise<void>
}

export const connectionActions: Slice<ConnectionActions> = () => ({}) as ConnectionActions
