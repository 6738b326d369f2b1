import { useAppStore } from "../../state/store.ts"

/** What somebody needs to open a link to a chat or document. */
export function WhoOpensLinks() {
  const reachesOthers = useAppStore((state) => state.serverOffers.otherComputers)
  return reachesOthers ? "They need only a Pelmora account." : "It works on this computer only."
}
