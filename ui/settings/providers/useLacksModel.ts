import { useEffect, useState } from "react"
import { recordOf } from "../../../common/json.ts"
import { callServer } from "../../account/callServer.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"

/** Whether nothing could answer a message: neither the account's server nor a key of the user's own runs a model. */
export function useLacksModel(): boolean {
  const ownModels = useAppStore((state) => state.byoModels.length)
  const [isServerWithout, setIsServerWithout] = useState(false)
  // The server of this computer takes its models from a saved key, so it is asked again when those have changed.
  useEffect(() => {
    if (ownModels > 0) return
    let isCurrent = true
    void quietly(callServer("serverCapabilities")).then(
      (offers) => isCurrent && setIsServerWithout(recordOf(offers).models === false),
    )
    return () => {
      isCurrent = false
    }
  }, [ownModels])
  return isServerWithout && ownModels === 0
}
