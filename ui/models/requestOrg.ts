// The team that the account's model requests are made for; the host bills and limits them accordingly.
let requestOrgId: string | undefined

export function setRequestOrgId(orgId: string | null | undefined): void {
  requestOrgId = orgId || undefined
}

export function getRequestOrgId(): string | undefined {
  return requestOrgId
}
