import type { DeckItem } from "../records/terminals.ts"
import { request, subscription } from "./kinds.ts"

export const deck = {
  deck: {
    list: request<() => readonly DeckItem[]>(),
    save: request<(item: Partial<DeckItem>) => { readonly ok: boolean; readonly error?: string }>(),
    remove: request<(id: string) => boolean>(),
    onChanged: subscription(),
  },
}
