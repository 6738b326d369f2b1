import { useEffect, useState } from "react"
import { sharedDocOf } from "../../state/sharingAccount.ts"
import { useAppStore } from "../../state/store.ts"
import type { CollabPeer } from "../session/presence.ts"
import { acquireSharedChatSession } from "./sharedChatSessions.ts"

const NOBODY: readonly CollabPeer[] = []

/** Keeps a chat in step with the others who are in it, while it is shown. Answers who of them has it open too. */
export function useSharedChatSync(chatId: string): { readonly peers: readonly CollabPeer[] } {
  const docId = useAppStore(({ chats, account }) => sharedDocOf(chats[chatId], account))
  const accountId = useAppStore((state) => state.account?.id)
  const [peers, setPeers] = useState(NOBODY)
  useEffect(() => {
    if (!docId || !accountId) return
    const stop = acquireSharedChatSession(chatId, docId, setPeers)
    return () => {
      stop()
      setPeers(NOBODY)
    }
  }, [chatId, docId, accountId])
  return { peers }
}
