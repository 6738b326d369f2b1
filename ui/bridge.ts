import type { HostBridge } from "../common/bridge.ts"

declare global {
  interface Window {
    readonly pmr?: HostBridge
  }
}

/** The host, or nothing when the page runs without it. Every member may be absent. */
export function getBridge(): HostBridge | undefined {
  return typeof window === "undefined" ? undefined : window.pmr
}

/** Whether the page runs in the application, not just in some browser. */
export function hasAppBridge(): boolean {
  return getBridge()?.isDesktop === true
}
