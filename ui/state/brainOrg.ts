import type { Settings } from "../../common/records/settings.ts"

/**
 * The team whose Company Brain is shown and used; null for the account's own. Until one of them has been chosen it is
 * that of the team for which requests are made.
 */
export const brainOrgOf = ({ brainOrgId, requestOrgId = null }: Settings): string | null =>
  brainOrgId === undefined ? requestOrgId : brainOrgId
