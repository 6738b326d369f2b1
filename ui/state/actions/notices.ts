import { nanoid } from "nanoid"
import type { ActivityKind, Toast } from "../../../common/records/workspace.ts"
import { MAX_ACTIVITY_EVENTS } from "../../../common/records/workspace.ts"
import { trackEvent, type UsageEventKind } from "../../account/usageEvents.ts"
import type { Slice } from "../slice.ts"

const MAX_LABEL_CHARS = 200

/** Activities that also count as usage, under the name on the right. */
const EVENT_USAGE_KINDS: Partial<Record<ActivityKind, UsageEventKind>> = {
  prompt_sent: "chat_message",
  chat_created: "chat_start",
  memory_saved: "memory_save",
  cloud_doc_created: "document_save",
}

export interface NoticeActions {
  /** With an id of its own, it can be taken back. */
  pushToast: (toast: Omit<Toast, "id"> & { readonly id?: string }) => void
  dismissToast: (toastId: string) => void
  logEvent: (kind: ActivityKind, label: string, chatId?: string) => void
}

export const noticeActions: Slice<NoticeActions> = (set, get) => ({
  pushToast(toast) {
    const { id = nanoid(8) } = toast
    set(({ toasts }) => ({ toasts: [...toasts, { ...toast, id }] }))
    const lifetimeMs = toast.ttl ?? (toast.kind === "warn" ? 6_000 : 4_000)
    if (lifetimeMs > 0) setTimeout(() => get().dismissToast(id), lifetimeMs)
  },

  dismissToast(toastId) {
    set(({ toasts }) => ({ toasts: toasts.filter(({ id }) => id !== toastId) }))
  },

  logEvent(kind, label, chatId) {
    const text = label.trim()
    if (!text) return
    const usageKind = EVENT_USAGE_KINDS[kind]
    if (usageKind) trackEvent(usageKind)
    set(({ events }) => {
      const [newest] = events
      if (newest?.kind === kind && newest.chatId === chatId && newest.label === text) return {}
      const event = {
        id: nanoid(6),
        kind,
        at: Date.now(),
        label: text.slice(0, MAX_LABEL_CHARS),
        ...(chatId ? { chatId } : {}),
      }
      return { events: [event, ...events].slice(0, MAX_ACTIVITY_EVENTS) }
    })
  },
})
