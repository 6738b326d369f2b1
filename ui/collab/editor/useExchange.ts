import { useEffect, useState } from "react"
import type { CoEditSession } from "../session/coEditSession.ts"
import { isRemoteOrigin } from "../session/origins.ts"
import type { CollabPeer } from "../session/presence.ts"
import { ACCESS_ENDED } from "../session/problems.ts"

const RECONNECTING_MS = 6_000

export type ExchangeStatus = "saved" | "saving" | "reconnecting"

/** Who else is there, and whether one's own edits have reached the server. */
export function useExchange(session: CoEditSession | null) {
  const [peers, setPeers] = useState<readonly CollabPeer[]>([])
  const [isSaving, setIsSaving] = useState(false)
  const [problem, setProblem] = useState("")

  useEffect(() => {
    setPeers([])
    setIsSaving(session?.hasUnsentEdits === true)
    setProblem(session?.hasLostAccess ? ACCESS_ENDED : "")
    if (!session) return
    const { onPeers, onError } = session
    let timer: ReturnType<typeof setTimeout> | undefined
    session.onPeers = (list) => {
      onPeers(list)
      setPeers(list)
      setIsSaving(session.hasUnsentEdits)
    }
    session.onError = (message) => {
      onError(message)
      setProblem(message)
      clearTimeout(timer)
      if (!session.hasLostAccess) timer = setTimeout(() => setProblem(""), RECONNECTING_MS)
    }
    const noteEdit = (_update: Uint8Array, origin: unknown) => {
      if (!isRemoteOrigin(origin)) setIsSaving(true)
    }
    session.doc.on("update", noteEdit)
    return () => {
      session.onPeers = onPeers
      session.onError = onError
      session.doc.off("update", noteEdit)
      clearTimeout(timer)
    }
  }, [session])

  const status: ExchangeStatus = problem ? "reconnecting" : isSaving ? "saving" : "saved"
  return { peers, status, problem }
}
