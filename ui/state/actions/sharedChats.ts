import type { HostResult } from "../../../common/records/account.ts"
import type { ShareRole } from "../../../common/records/cloudDocuments.ts"
import type { Slice } from "../slice.ts"

export interface SharedChatActions {
  syncSharedChats: () => Promise<void>
  shareChat: (
    chatId: string,
    person: { readonly user_id?: string; readonly email?: string },
    role?: Exclude<ShareRole, "owner">,
  ) => Promise<HostResult>
  /** Where a chat goes that was shared with the user. */
  sharedChatGroup: () => { readonly projectId: string; readonly groupId: string } | null
  /** Publishes the chat before it is shared. */
  ensureSharedChatDoc: (chatId: string) => Promise<HostResult<{ docId: string }>>
  redeemSharedChat: (linkOrCode: string) => Promise<HostResult<{ title: string; chatId?: string }>>
}

export const sharedChatActions: Slice<SharedChatActions> = () => ({}) as SharedChatActions
