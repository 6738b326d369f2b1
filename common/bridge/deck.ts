import type { HostResult } from "../records/account.ts"
import type { DeckItem, PromptDescriptor, ResourceDescriptor } from "../records/terminals.ts"
import { request, subscription } from "./kinds.ts"

export const deck = {
  deck: {
    list: request<
      () => {
        readonly items: readonly DeckItem[]
        /** The application's own prompts. */
        readonly builtins: readonly PromptDescriptor[]
        readonly resources: readonly ResourceDescriptor[]
      }
    >(),
    /** Without a known id it is a new item. */
    save: request<(item: Partial<DeckItem>) => HostResult<{ item: DeckItem }>>(),
    remove: request<(id: string) => HostResult>(),
    onChanged: subscription(),
  },
}
