import { Notice } from "../kit/index.ts"
import { useAppStore } from "../state/store.ts"

/** Nothing with a server that others reach. */
export function OnlyHereNotice() {
  const reachesOthers = useAppStore((state) => state.serverOffers.otherComputers)
  if (reachesOthers) return null
  return (
    <Notice kind="warn" isOld>
      The server of this account is on this computer: you can work with others who use Pelmora here, and with nobody on
      another computer.
    </Notice>
  )
}
