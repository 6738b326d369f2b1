import type { VideoProgress } from "../records/library.ts"
import { request, subscription } from "./kinds.ts"

export const video = {
  video: {
    status: request<() => { readonly installed: boolean; readonly [field: string]: unknown }>(),
    install: request<() => { readonly ok: boolean; readonly error?: string }>(),
    project:
      request<(docId: string) => { readonly dir: string; readonly exists: boolean; readonly meta?: unknown } | null>(),
    render:
      request<
        (docId: string) => { readonly ok: boolean; readonly error?: string; readonly [field: string]: unknown }
      >(),
  },
  onVideoProgress: subscription<[progress: VideoProgress]>(),
}
