const BYO_MODEL_PREFIX = "byo:"

/** Names a model on one of the user's own keys. */
export function byoModelId(group: string, model: string): string {
  return `${BYO_MODEL_PREFIX}${group}:${model}`
}

export function parseByoModelId(id: unknown): { readonly group: string; readonly model: string } | undefined {
  const text = String(id ?? "")
  if (!text.startsWith(BYO_MODEL_PREFIX)) return undefined
  const rest = text.slice(BYO_MODEL_PREFIX.length)
  const colon = rest.indexOf(":")
  if (colon <= 0 || colon === rest.length - 1) return undefined
  return { group: rest.slice(0, colon), model: rest.slice(colon + 1) }
}
