import { getBridge } from "../../bridge.ts"
import { useAppStore } from "../../state/store.ts"

const NOTICE_MS = 8000

/** Shows what running Autopilot tasks say in passing. */
export function showAutopilotNotices(): void {
  getBridge()?.autopilot?.onNotify?.((notice) => {
    if (!notice?.text) return
    const text = notice.task ? `${notice.task}: ${notice.text}` : notice.text
    useAppStore.getState().pushToast({ kind: "info", text, ttl: NOTICE_MS })
  })
}
