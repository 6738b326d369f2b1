import { FEATURES } from "../../common/features.ts"
import type { ServerAnswer, ServerArguments, ServerMethod } from "../../common/serverApi/index.ts"
import { getBridge } from "../bridge.ts"

/** A call that the server or the host refused. `status` is the server's, when it answered at all. */
export class ServerCallError extends Error {
  readonly status: number | undefined

  constructor(sentence: string, status?: number) {
    super(sentence)
    this.status = status
  }
}

export const isDemoMode = (): boolean => FEATURES.demo

/** Whether the server has said that the thing is not there, or not for this account. */
export const isGone = (error: unknown): boolean => error instanceof ServerCallError && error.status === 404

/** False outside the application: what needs the account's server is then left out. */
export const hasServerApi = (): boolean => isDemoMode() || getBridge()?.api !== undefined

/**
 * Calls a method of the account's server by its name and answers its data, as the method declares it. Fails with one
 * sentence for the user.
 */
export async function callServer<Method extends ServerMethod>(
  method: Method,
  ...args: ServerArguments<Method>
): Promise<ServerAnswer<Method>> {
  type Answer = ServerAnswer<Method>
  if (isDemoMode()) return (await import("./demo/demoCloudCall.ts")).demoCloudCall(method, args) as Answer
  const result = await getBridge()?.api?.(method, ...args)
  if (!result) throw new ServerCallError("Not running in the desktop app.")
  if (!result.ok) throw new ServerCallError(result.error || "Request failed.", result.status)
  return result.data as Answer
}

// ---- usage events ----

export type UsageEventKind =
  | "app_open"
  | "chat_start"
  | "chat_message"
  | "memory_save"
  | "document_save"
  | "share_created"
  | "workflow_run"
  | "connector_linked"

interface UsageEvent {
  readonly kind: UsageEventKind
  readonly label?: string
}

const EVENT_FLUSH_DELAY_MS = 8_000
const EVENT_BATCH_SIZE = 12
const EVENT_QUEUE_CAP = 60
const APP_OPEN_INTERVAL_MS = 3_600_000

let isTracking = false
let isUploading = false
let isHooked = false
let queue: UsageEvent[] = []
let timer: ReturnType<typeof setTimeout> | undefined
let lastAppOpen = 0

/** Counts one use of a feature, while somebody is signed in. Never fails and never waits. */
export function trackEvent(kind: UsageEventKind, label?: string): void {
  if (!isTracking) return
  if (kind === "app_open") {
    if (Date.now() - lastAppOpen < APP_OPEN_INTERVAL_MS) return
    lastAppOpen = Date.now()
  }
  const cleaned = cleanEventLabel(label)
  queue = [...queue, cleaned ? { kind, label: cleaned } : { kind }].slice(-EVENT_QUEUE_CAP)
  if (queue.length >= EVENT_BATCH_SIZE) void flushEvents()
  else scheduleEventFlush()
}

/** Called after every successful sign-in. */
export function startEventTracking(): void {
  if (isDemoMode() || !hasServerApi()) return
  isTracking = true
  if (!isHooked) hookPage()
  trackEvent("app_open")
}

/** Called before a sign-out; what was not sent yet is forgotten. */
export function stopEventTracking(): void {
  isTracking = false
  queue = []
  lastAppOpen = 0
  clearTimeout(timer)
  timer = undefined
}

function hookPage(): void {
  isHooked = true
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "hidden") void flushEvents()
    else trackEvent("app_open")
  })
  window.addEventListener("pagehide", () => void flushEvents())
}

function scheduleEventFlush(): void {
  if (timer !== undefined || queue.length === 0) return
  timer = setTimeout(() => {
    timer = undefined
    void flushEvents()
  }, EVENT_FLUSH_DELAY_MS)
}

async function flushEvents(): Promise<void> {
  if (isUploading || !isTracking || queue.length === 0) return
  const batch = queue.slice(0, EVENT_BATCH_SIZE)
  queue = queue.slice(EVENT_BATCH_SIZE)
  isUploading = true
  try {
    await callServer("trackEvents", batch)
  } catch {
    // Lost: nobody waits for these, and a second try could count them twice.
  } finally {
    isUploading = false
    scheduleEventFlush()
  }
}

const cleanEventLabel = (label = ""): string =>
  label
    .toLowerCase()
    .replace(/[^a-z0-9_.-]/g, "")
    .slice(0, 32)
