import { useCallback, useEffect, useRef, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import { listMyCollabDocs, listSharedWithMe } from "../../collab/calls.ts"
import { useAppStore } from "../../state/store.ts"

const CLOUD_LIST_POLL_MS = 5_000

export interface CloudLists {
  readonly own: readonly CollabDocument[]
  readonly shared: readonly CollabDocument[]
  /** When some of the user's own were lately lost. */
  readonly lostAt?: number | null | undefined
  /** Why the server could not say what there is. The lists are then those from before. */
  readonly problem: string
}

export const noCloudLists: CloudLists = { own: [], shared: [], problem: "" }

/** What the server keeps now, or what it kept `before` when it cannot say. */
export async function readCloudLists(before: CloudLists): Promise<CloudLists> {
  try {
    const [own, shared] = await Promise.all([listMyCollabDocs(), listSharedWithMe()])
    return { own: own.documents, shared, lostAt: own.lost_at, problem: "" }
  } catch (error) {
    return { ...before, problem: messageOf(error) }
  }
}

/** The user's documents on the server and those of others, read again and again while `active` and seen. */
export function useCloudLists(active: boolean) {
  const [lists, setLists] = useState<CloudLists>()
  const latest = useRef(noCloudLists)
  const reloadCloudLists = useCallback(async (): Promise<CloudLists> => {
    const loaded = await readCloudLists(latest.current)
    latest.current = loaded
    // What has not changed is not drawn again.
    setLists((before) => (JSON.stringify(before) === JSON.stringify(loaded) ? before : loaded))
    return loaded
  }, [])

  useEffect(() => {
    if (!active) return
    let timer: ReturnType<typeof setInterval> | undefined
    const follow = () => {
      clearInterval(timer)
      if (document.hidden) return
      void reloadCloudLists()
      timer = setInterval(() => void reloadCloudLists(), CLOUD_LIST_POLL_MS)
    }
    follow()
    document.addEventListener("visibilitychange", follow)
    return () => {
      clearInterval(timer)
      document.removeEventListener("visibilitychange", follow)
    }
  }, [active, reloadCloudLists])

  // What this window makes or shares is there at once, also around an open document.
  useEffect(
    () =>
      useAppStore.subscribe(({ cloudDocs }, before) => {
        if (cloudDocs !== before.cloudDocs) void reloadCloudLists()
      }),
    [reloadCloudLists],
  )

  return [lists, reloadCloudLists] as const
}
