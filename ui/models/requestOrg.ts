import type { HostBridge } from "../../common/bridge.ts"
import type { ModelRequest } from "../../common/records/models.ts"
import { NOT_IN_TEAM } from "../../common/teamRefusal.ts"
import { type HearTurn, type StopTurn, streamTurn } from "./streamTurn.ts"

// The team that the account's model requests are made for; the host bills and limits them accordingly.
let requestOrgId: string | undefined
let hearRefusal = () => {}

export function setRequestOrgId(orgId: string | null | undefined): void {
  requestOrgId = orgId || undefined
}

export function getRequestOrgId(): string | undefined {
  return requestOrgId
}

/** Called when the server has refused the team: the account is no longer in it. */
export function onTeamRefused(hear: () => void): void {
  hearRefusal = hear
}

/** Starts a request for the chosen team, and for the account itself where that team is refused. Answers how to stop it. */
export function streamForTeam(
  aiStream: NonNullable<HostBridge["aiStream"]>,
  request: ModelRequest,
  hear: HearTurn,
): StopTurn {
  if (!requestOrgId) return streamTurn(aiStream, request, hear)
  let stop = streamTurn(aiStream, { ...request, orgId: requestOrgId }, (event) => {
    if (event.type !== "error" || !event.error.includes(NOT_IN_TEAM)) return hear(event)
    requestOrgId = undefined
    hearRefusal()
    stop = streamTurn(aiStream, request, hear)
  })
  return () => stop()
}
