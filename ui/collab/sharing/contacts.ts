import { useEffect } from "react"
import { useAppStore } from "../../state/store.ts"

/** Whether there is anybody to share with by name. Loads friends and teams when a dialog opens that asks. */
export function useContacts(): "loading" | "nobody" | "somebody" {
  useEffect(() => {
    const { loadFriends, loadOrgs } = useAppStore.getState()
    void loadFriends()
    void loadOrgs()
  }, [])
  return useAppStore(({ orgs, friends, orgsLoaded, friendsLoaded }) => {
    if (orgs.length > 0 || friends.length > 0) return "somebody"
    return orgsLoaded && friendsLoaded ? "nobody" : "loading"
  })
}
