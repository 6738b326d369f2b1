import { useEffect, useState } from "react"
import type { CollabPerson } from "../../../common/records/account.ts"
import { listCollabPeople } from "../calls.ts"

/** The people with whom one may share whose name or address has this text. Null until the first answer. */
export function usePeopleSearch(search: string, delayMs = 0) {
  const [people, setPeople] = useState<readonly CollabPerson[] | null>(null)
  const [isSearching, setIsSearching] = useState(true)
  useEffect(() => {
    let isOld = false
    setIsSearching(true)
    const show = (found: readonly CollabPerson[]) => {
      if (isOld) return
      setPeople(found)
      setIsSearching(false)
    }
    const timer = setTimeout(() => {
      listCollabPeople(search).then(show, () => show([]))
    }, delayMs)
    return () => {
      isOld = true
      clearTimeout(timer)
    }
  }, [search, delayMs])
  return { people, isSearching }
}
