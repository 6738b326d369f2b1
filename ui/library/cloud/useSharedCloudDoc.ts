import { useEffect, useMemo, useRef, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { isGone } from "../../account/callServer.ts"
import { getCollabDoc } from "../../collab/calls.ts"
import { canEditDoc } from "../../collab/cloudRights.ts"
import type { CoEditSession } from "../../collab/session/coEditSession.ts"
import type { CollabPeer } from "../../collab/session/presence.ts"
import { ACCESS_ENDED } from "../../collab/session/problems.ts"
import { sessionUser } from "../../collab/session/sessionUser.ts"
import { exchangeMirror, mirrorCopy, readOnlyMirrorIds } from "../../state/cloud/cloudMirrors.ts"
import { type Exchange, inCloudTurn } from "../../state/cloud/exchangeText.ts"
import { useAppStore } from "../../state/store.ts"
import type { CloudDocBinding } from "./binding.ts"
import { MirroredSession } from "./MirroredSession.ts"

const CLOUD_OFFLINE_HOLD_MS = 6_000

interface SharedDocument {
  readonly phase: "loading" | "ready" | "error"
  readonly error: string
  readonly mirrorId?: string
  readonly session: CoEditSession | null
  readonly mirrored: MirroredSession | null
  readonly peers: readonly CollabPeer[]
  readonly problem: string
}

const LOADING: SharedDocument = {
  phase: "loading",
  error: "",
  session: null,
  mirrored: null,
  peers: [],
  problem: "",
}

/**
 * Opens a document of the server here: as a file of the Library that mirrors it and, where the user may edit it, in a
 * live session with everybody else. `onRemoteChange` hears when the file got a new text. Without a document it does
 * nothing.
 */
export function useSharedCloudDoc(cloudDoc: CollabDocument | undefined, onRemoteChange: () => void) {
  const [shared, setShared] = useState(LOADING)
  const { phase, error, mirrorId, session, mirrored, peers, problem } = shared
  const localDoc = useAppStore(({ library }) => library.find(({ id }) => id === mirrorId) ?? null)
  const changed = useRef(onRemoteChange)
  useEffect(() => {
    changed.current = onRemoteChange
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: a newer listing of the same document changes nothing
  useEffect(() => {
    setShared(LOADING)
    if (!cloudDoc) return
    const update = (facts: Partial<SharedDocument>) => setShared((before) => ({ ...before, ...facts }))
    return openDocument(cloudDoc, update, () => changed.current())
  }, [cloudDoc?.id])

  const binding = useMemo(
    () =>
      cloudDoc &&
      localDoc &&
      bindingOf(cloudDoc, localDoc, { session, mirrored, peers, problem }, () => changed.current()),
    [cloudDoc, localDoc, session, mirrored, peers, problem],
  )
  return { phase, error, localDoc, binding }
}

/** Answers how to close it. */
function openDocument(
  cloudDoc: CollabDocument,
  update: (facts: Partial<SharedDocument>) => void,
  onRemoteChange: () => void,
): () => void {
  let isClosed = false
  let readOnlyId = ""
  let mirrored: MirroredSession | undefined
  let problemTimer: ReturnType<typeof setTimeout> | undefined
  const onWritten = () => isClosed || onRemoteChange()

  async function open(): Promise<void> {
    const { ensureCloudMirror, account } = useAppStore.getState()
    const mirrorId = await ensureCloudMirror(cloudDoc)
    const mirror = useAppStore.getState().library.find(({ id }) => id === mirrorId)
    if (isClosed) return
    if (!mirror) throw new Error("The document could not be saved to the Library.")
    if (!canEditDoc(cloudDoc) && cloudDoc.my_role !== "owner") {
      readOnlyId = mirrorId
      readOnlyMirrorIds.add(mirrorId)
    }
    update({ phase: "ready", mirrorId })
    if (!canEditDoc(cloudDoc)) {
      await exchangeWhole(cloudDoc, mirror, onWritten).catch((error) => {
        if (isGone(error)) throw error
        warnOld(cloudDoc, error)
      })
      return
    }
    const { CoEditSession } = await import("../../collab/session/coEditSession.ts")
    const session = await CoEditSession.open(cloudDoc.id, sessionUser(account))
    if (isClosed) {
      void session.close()
      return
    }
    session.onPeers = (peers) => update({ peers })
    session.onError = (problem) => {
      update({ problem })
      clearTimeout(problemTimer)
      if (!session.hasLostAccess) problemTimer = setTimeout(() => update({ problem: "" }), CLOUD_OFFLINE_HOLD_MS)
    }
    mirrored = new MirroredSession(session, mirrorCopy(useAppStore.getState, cloudDoc, mirror), onWritten)
    update({ session, mirrored })
    await mirrored.start().catch((error) => warnOld(cloudDoc, error))
  }

  open().catch((error) => !isClosed && update({ phase: "error", error: messageOf(error) }))
  return () => {
    isClosed = true
    readOnlyMirrorIds.delete(readOnlyId)
    clearTimeout(problemTimer)
    void mirrored?.stop()
  }
}

/** For a document without a live session: its owner's changes go up as a whole, and those of the cloud come down. */
export function exchangeWhole({ id }: CollabDocument, mirror: LibraryEntry, onWritten?: () => void): Promise<Exchange> {
  return inCloudTurn(async () => {
    const whole = await getCollabDoc(id)
    const exchange = await exchangeMirror(useAppStore.getState, whole, mirror, { publishes: whole.my_role === "owner" })
    if (exchange !== "unchanged") onWritten?.()
    return exchange
  })
}

const warnOld = ({ title }: CollabDocument, error: unknown) => warn(`“${title}” may not be up to date.`, error)

function warn(what: string, error: unknown): void {
  useAppStore.getState().pushToast({ kind: "warn", text: `${what} ${messageOf(error)}` })
}

function bindingOf(
  cloudDoc: CollabDocument,
  localDoc: LibraryEntry,
  { session, mirrored, peers, problem }: Pick<SharedDocument, "session" | "mirrored" | "peers" | "problem">,
  onRemoteChange: () => void,
): CloudDocBinding {
  const hasAccess = problem !== ACCESS_ENDED
  return {
    cloudDoc,
    session,
    peers,
    live: session !== null && hasAccess,
    problem,
    pushFile() {
      // A session that is still opening takes the file when it starts.
      const pushed = canEditDoc(cloudDoc) ? mirrored?.push() : exchangeWhole(cloudDoc, localDoc, onRemoteChange)
      pushed?.catch((error) => warn(`The change of “${cloudDoc.title}” is not in the cloud yet.`, error))
    },
    async fetchShared() {
      if (canEditDoc(cloudDoc)) return
      await exchangeWhole(cloudDoc, localDoc, onRemoteChange).catch((error) => warnOld(cloudDoc, error))
    },
    revertLocalEdit: async () =>
      !canEditDoc(cloudDoc) && (await exchangeWhole(cloudDoc, localDoc, onRemoteChange)) === "reverted",
    readOnly: cloudDoc.my_role === "viewer" || !hasAccess,
    canPublish: hasAccess && (cloudDoc.my_role === "owner" || session !== null),
  }
}
