import { useEffect, useMemo, useRef, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { Account } from "../../../common/records/account.ts"
import type { CloudDocument } from "../../../common/records/cloudDocuments.ts"
import type { DocKind, LibraryEntry } from "../../../common/records/library.ts"
import { getCollabDoc } from "../../collab/calls.ts"
import type { CoEditSession, SessionUser } from "../../collab/session/coEditSession.ts"
import type { CollabPeer } from "../../collab/session/presence.ts"
import { readLibraryDoc } from "../../engine/libraryDocs.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { saveLibraryDocument } from "../../tools/librarySave.ts"
import type { CloudDocBinding } from "./binding.ts"
import { canEditDoc, isTextDoc } from "./cloudRights.ts"
import { MirroredSession } from "./MirroredSession.ts"

const CLOUD_OFFLINE_HOLD_MS = 6_000

interface SharedDocument {
  readonly phase: "loading" | "ready" | "error"
  readonly error: string
  readonly mirrorId?: string
  readonly session: CoEditSession | null
  readonly mirrored: MirroredSession | null
  readonly peers: readonly CollabPeer[]
  readonly offline: boolean
}

const LOADING: SharedDocument = {
  phase: "loading",
  error: "",
  session: null,
  mirrored: null,
  peers: [],
  offline: false,
}

/**
 * Opens a document of the server here: as a file of the Library that mirrors it and, where the user may edit it, in a
 * live session with everybody else. `onRemoteChange` hears when the file got a new text.
 */
export function useSharedCloudDoc(cloudDoc: CloudDocument, onRemoteChange: () => void) {
  const [shared, setShared] = useState(LOADING)
  const { phase, error, mirrorId, session, mirrored, peers, offline } = shared
  const localDoc = useAppStore(({ library }) => library.find(({ id }) => id === mirrorId) ?? null)
  const changed = useRef(onRemoteChange)
  useEffect(() => {
    changed.current = onRemoteChange
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: a newer listing of the same document changes nothing
  useEffect(() => {
    setShared(LOADING)
    const update = (facts: Partial<SharedDocument>) => setShared((before) => ({ ...before, ...facts }))
    return openDocument(cloudDoc, update, () => changed.current())
  }, [cloudDoc.id])

  const binding = useMemo(
    () => localDoc && bindingOf(cloudDoc, localDoc, { session, mirrored, peers, offline }, () => changed.current()),
    [cloudDoc, localDoc, session, mirrored, peers, offline],
  )
  return { phase, error, localDoc, binding }
}

/** Answers how to close it. */
function openDocument(
  cloudDoc: CloudDocument,
  update: (facts: Partial<SharedDocument>) => void,
  onRemoteChange: () => void,
): () => void {
  let isGone = false
  let mirrored: MirroredSession | undefined
  let offlineTimer: ReturnType<typeof setTimeout> | undefined

  async function open(): Promise<void> {
    const mirrorId = await useAppStore.getState().ensureCloudMirror(cloudDoc)
    if (isGone) return
    update({ phase: "ready", mirrorId })
    const save = async (text: string) => {
      await saveMirror(mirrorId, cloudDoc, text)
      if (!isGone) onRemoteChange()
    }
    if (!canEditDoc(cloudDoc)) {
      // Who owns the document may have gone on with it here.
      if (isTextDoc(cloudDoc) && cloudDoc.my_role !== "owner")
        await quietly(takeSharedText(cloudDoc.id, mirrorId, save))
      return
    }
    const { CoEditSession } = await import("../../collab/session/coEditSession.ts")
    const session = await CoEditSession.open(cloudDoc.id, userOf(useAppStore.getState().account))
    if (isGone) {
      void session.close()
      return
    }
    session.onPeers = (peers) => update({ peers })
    session.onError = () => {
      update({ offline: true })
      clearTimeout(offlineTimer)
      offlineTimer = setTimeout(() => update({ offline: false }), CLOUD_OFFLINE_HOLD_MS)
    }
    mirrored = new MirroredSession(session, { docId: mirrorId, save })
    update({ session, mirrored })
    await mirrored.start()
  }

  open().catch((error) => !isGone && update({ phase: "error", error: messageOf(error) }))
  return () => {
    isGone = true
    clearTimeout(offlineTimer)
    mirrored?.stop()
  }
}

async function saveMirror(mirrorId: string, { title, doc_kind }: CloudDocument, text: string): Promise<void> {
  // Only texts are written here, whatever the server calls them.
  await saveLibraryDocument({ id: mirrorId, title, kind: (doc_kind || "markdown") as DocKind }, text)
}

/** Answers whether the mirror had another text. */
async function takeSharedText(
  cloudId: string,
  mirrorId: string,
  save: (text: string) => Promise<void>,
): Promise<boolean> {
  const [{ content = "" }, local] = await Promise.all([getCollabDoc(cloudId), readLibraryDoc(mirrorId)])
  if (content === local) return false
  await save(content)
  return true
}

function bindingOf(
  cloudDoc: CloudDocument,
  localDoc: LibraryEntry,
  { session, mirrored, peers, offline }: Pick<SharedDocument, "session" | "mirrored" | "peers" | "offline">,
  onRemoteChange: () => void,
): CloudDocBinding {
  return {
    cloudDoc,
    session,
    peers,
    live: session !== null,
    offline,
    pushFile: (text) => void mirrored?.push(text),
    async revertLocalEdit() {
      if (!isTextDoc(cloudDoc)) return false
      return takeSharedText(cloudDoc.id, localDoc.id, async (text) => {
        await saveMirror(localDoc.id, cloudDoc, text)
        onRemoteChange()
      })
    },
    readOnly: cloudDoc.my_role === "viewer",
    canPublish: cloudDoc.my_role === "owner" || session !== null,
  }
}

function userOf(account: Account | null): SessionUser {
  const email = account?.email || "me"
  return {
    email,
    name: account?.displayName || email.split("@")[0] || "me",
    avatarUrl: account?.avatarUrl ?? null,
    userId: account?.id ?? null,
  }
}
