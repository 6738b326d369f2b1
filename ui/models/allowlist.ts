/** Teams write the ids of their allowlist with or without the provider; an empty list allows every model. */
export function isOnAllowlist(modelId: string, allowlist: readonly string[]): boolean {
  const lastPart = (name: string) => name.trim().toLowerCase().split("/").at(-1)
  return (
    allowlist.length === 0 || (lastPart(modelId) !== "" && allowlist.some((id) => lastPart(id) === lastPart(modelId)))
  )
}
