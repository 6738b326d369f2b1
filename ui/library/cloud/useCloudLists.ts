import { useCallback, useEffect, useState } from "react"
import type { CloudDocument } from "../../../common/records/cloudDocuments.ts"
import { listMyCollabDocs, listSharedWithMe } from "../../collab/calls.ts"
import { quietly } from "../../state/quietly.ts"

const CLOUD_LIST_POLL_MS = 5_000

export interface CloudLists {
  readonly own: readonly CloudDocument[]
  readonly shared: readonly CloudDocument[]
}

/** The user's documents on the server and those of others, read again and again while `active` and seen. */
export function useCloudLists(active: boolean) {
  const [lists, setLists] = useState<CloudLists>()
  const reload = useCallback(async (): Promise<CloudLists> => {
    const [own = [], shared = []] = await Promise.all([quietly(listMyCollabDocs()), quietly(listSharedWithMe())])
    const loaded = { own, shared }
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
      void reload()
      timer = setInterval(() => void reload(), CLOUD_LIST_POLL_MS)
    }
    follow()
    document.addEventListener("visibilitychange", follow)
    return () => {
      clearInterval(timer)
      document.removeEventListener("visibilitychange", follow)
    }
  }, [active, reload])

  return [lists, reload] as const
}
