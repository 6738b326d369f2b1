import { callServer, hasServerApi, isDemoMode } from "./callServer.ts"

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
