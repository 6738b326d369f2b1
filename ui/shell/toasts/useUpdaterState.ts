import { useEffect, useState } from "react"
import type { UpdaterState } from "../../../common/records/reports.ts"
import { getBridge } from "../../bridge.ts"

interface Updater {
  readonly status: UpdaterState
  check(): void
  restart(): void
  /** Whether this application updates itself. */
  readonly available: boolean
}

// The host tells the outcome as a state; a call that fails changes nothing.
const ignoreFailure = () => {}

export function useUpdaterState(): Updater {
  const [status, setStatus] = useState<UpdaterState>({ state: "idle" })
  useEffect(() => {
    const updater = getBridge()?.updater
    let isCurrent = true
    const stop = updater?.onState?.((state) => {
      isCurrent = false
      setStatus(state)
    })
    updater?.getState?.().then((state) => isCurrent && state && setStatus(state), ignoreFailure)
    return () => {
      isCurrent = false
      stop?.()
    }
  }, [])
  return {
    status,
    check: () => void getBridge()?.updater?.check?.().catch(ignoreFailure),
    restart: () => void getBridge()?.updater?.restart?.().catch(ignoreFailure),
    available: getBridge()?.updater !== undefined,
  }
}
