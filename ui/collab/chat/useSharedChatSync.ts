import { useEffect, useState } from "react"
import { useAppStore } from "../../state/store.ts"
import type { CollabPeer } from "../session/presence.ts"
import { acquireSharedChatSession } from "./sharedChatSessions.ts"

const NOBODY: readonly CollabPeer[] = []

/** Keeps a chat in step with the others who are in it, while it is shown. Answers who of them has it open too. */
export function useSharedChatSync(chatId: string): { readonly peers: readonly CollabPeer[] } {
  const docId = useAppStore((state) => state.chats[chatId]?.sharedDocId)
  const [peers, setPeers] = useState(NOBODY)
  useEffect(() => {
    if (!docId) return
    const stop = acquireSharedChatSession(chatId, docId, setPeers)
    return () => {
      stop()
      setPeers(NOBODY)
    }
  }, [chatId, docId])
  return { peers }
}
