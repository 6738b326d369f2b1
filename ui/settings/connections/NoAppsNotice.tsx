import { Notice } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"

/** Nothing where apps can be connected. */
export function NoAppsNotice() {
  const isUnavailable = useAppStore((state) => state.account?.features.connectors === false)
  if (!isUnavailable) return null
  return (
    <Notice kind="warn" isOld>
      The server of this account connects no apps. They need an online account server that does.
    </Notice>
  )
}
