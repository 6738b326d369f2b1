import { useMemo } from "react"
import type { AppTrigger } from "../../../common/records/automation.ts"
import { type Connector, filterConnectors } from "../../models/connectors.ts"
import { useAppStore } from "../../state/store.ts"

type ConnectorStatus = Readonly<Record<string, boolean>>

const sortAppsConnectedFirst = (apps: readonly Connector[], status: ConnectorStatus): readonly Connector[] =>
  apps.toSorted((a, b) => Number(status[b.id] ?? false) - Number(status[a.id] ?? false) || a.name.localeCompare(b.name))

/** The apps that a search leaves, connected ones first. */
export function useAppSearch(query: string): readonly Connector[] {
  const status = useAppStore((state) => state.connectorStatus)
  return useMemo(() => sortAppsConnectedFirst(filterConnectors(query), status), [query, status])
}

export const isSameTrigger = (a: AppTrigger, b: AppTrigger): boolean =>
  a.toolkit === b.toolkit && a.trigger_type === b.trigger_type
