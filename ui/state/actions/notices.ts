import type { ActivityKind, Toast } from "../../../common/records/workspace.ts"
import type { Slice } from "../slice.ts"

export interface NoticeActions {
  pushToast: (toast: Omit<Toast, "id">) => void
  dismissToast: (toastId: string) => void
  logEvent: (kind: ActivityKind, label: string, chatId?: string) => void
}

export const noticeActions: Slice<NoticeActions> = () => ({}) as NoticeActions
