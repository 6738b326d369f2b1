import type { WorkspaceState } from "./workspaceState.ts"

/** What the screen shows of a list: the one that is named, else what somebody is writing in, else the first. */
export function activeOf<Item extends { readonly id: string }>(
  list: readonly Item[],
  id: string,
  { unsaved }: Pick<WorkspaceState, "unsaved">,
  kind: "routine" | "workflow",
): Item | undefined {
  const named = list.find((item) => item.id === id)
  return named ?? list.find((item) => `${kind}:${item.id}` in unsaved) ?? list[0]
}
