import type { HostResult } from "../records/account.ts"
import type { DeckItem } from "../records/terminals.ts"
import { request, subscription } from "./kinds.ts"

export const deck = {
  deck: {
    list: request<() => { readonly items: readonly DeckItem[] }>(),
    /** Without a known id it is a new item. */
    save: request<(item: Partial<DeckItem>) => HostResult<{ item: DeckItem }>>(),
    remove: request<(id: string) => HostResult>(),
    onChanged: subscription(),
  },
}
