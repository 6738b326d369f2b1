/** What an event of a connected app is called. */
export function triggerDisplayName(trigger: { readonly name?: string | null; readonly trigger_type?: string }): string {
  const words = (trigger.trigger_type ?? "").split("_").filter(Boolean)
  return trigger.name || words.map((word) => word[0]!.toUpperCase() + word.slice(1)).join(" ")
}
