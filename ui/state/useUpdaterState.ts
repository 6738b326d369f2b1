import { useEffect, useState } from "react"
import type { UpdaterState } from "../../common/records/reports.ts"
import { getBridge } from "../bridge.ts"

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
    let hasNews = false
    const stop = updater?.onState?.((state) => {
      hasNews = true
      setStatus(replaceBy(state))
    })
    updater?.getState?.().then((first) => {
      if (isCurrent && first) setStatus((now) => (hasNews ? { ...now, ...currentOf(first) } : first))
    }, ignoreFailure)
    return () => {
      isCurrent = false
      stop?.()
    }
  }, [])
  return {
    status,
    check: () =>
      void getBridge()
        ?.updater?.check?.()
        .then((answer) => answer?.state && setStatus(replaceBy(answer)), ignoreFailure),
    restart: () => void getBridge()?.updater?.restart?.().catch(ignoreFailure),
    available: getBridge()?.updater !== undefined,
  }
}

/** Only the first answer names the running version. */
const replaceBy =
  (next: UpdaterState) =>
  (before: UpdaterState): UpdaterState => ({ ...currentOf(before), ...next })

const currentOf = ({ current }: UpdaterState) => (current ? { current } : {})
