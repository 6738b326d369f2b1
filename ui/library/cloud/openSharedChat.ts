import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import { findSharedChat } from "../../state/sharingAccount.ts"
import { useAppStore } from "../../state/store.ts"

/** A shared conversation is a chat among the others, not a document. */
export async function openSharedChat({ id, title }: CollabDocument): Promise<void> {
  const { syncSharedChats, pushToast, selectChat, setNav } = useAppStore.getState()
  await syncSharedChats()
  pushToast({ kind: "success", text: `“${title}” is a conversation — opening it in Sessions.` })
  const chat = findSharedChat(useAppStore.getState(), id)
  if (chat) selectChat(chat.id)
  setNav("sessions")
}
