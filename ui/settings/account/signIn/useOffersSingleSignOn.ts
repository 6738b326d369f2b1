import { useEffect, useState } from "react"
import { recordOf } from "../../../../common/json.ts"
import { callServer } from "../../../account/callServer.ts"
import { quietly } from "../../../state/quietly.ts"

/** Asks the account's server once. Until there is an answer, and when there is none, it is not offered. */
export function useOffersSingleSignOn(): boolean {
  const [isOffered, setIsOffered] = useState(false)
  useEffect(() => {
    void quietly(callServer("serverCapabilities")).then((offers) => setIsOffered(recordOf(offers).sso === true))
  }, [])
  return isOffered
}
