import { useEffect, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import { useAppStore } from "../../state/store.ts"
import { CoEditSession } from "../session/coEditSession.ts"
import { sessionUser } from "../session/sessionUser.ts"

/** Somebody as whom one edits in place of the account. */
export interface EditorIdentity {
  readonly name: string
  readonly email: string
  readonly avatarUrl?: string | null
}

type Opening =
  | { readonly phase: "loading" }
  | { readonly phase: "live"; readonly session: CoEditSession }
  | { readonly phase: "error"; readonly error: string }

const LOADING: Opening = { phase: "loading" }

/** The session that was lent, or else one of the editor's own, which closes with it. */
export function useEditorSession(
  docId: string,
  lent: CoEditSession | undefined,
  identity: EditorIdentity | undefined,
): Opening {
  const [own, setOwn] = useState<Opening>(LOADING)
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever has opened a document stays its editor
  useEffect(() => (lent ? undefined : openCoEditSession(docId, identity, setOwn)), [docId, lent])
  return lent ? { phase: "live", session: lent } : own
}

/** Answers how to close it, also while it is still opening. */
function openCoEditSession(
  docId: string,
  identity: EditorIdentity | undefined,
  show: (opening: Opening) => void,
): () => void {
  let isClosed = false
  show(LOADING)
  const opened = CoEditSession.open(docId, identity ?? sessionUser(useAppStore.getState().account)).then(
    (session) => {
      if (!isClosed) show({ phase: "live", session })
      return session
    },
    (error) => {
      if (!isClosed) show({ phase: "error", error: messageOf(error) })
    },
  )
  return () => {
    isClosed = true
    void opened.then((session) => session?.close())
  }
}
