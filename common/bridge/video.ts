import type {
  VideoInstallResult,
  VideoProgress,
  VideoProjectInfo,
  VideoRenderResult,
  VideoToolchainStatus,
} from "../records/library.ts"
import { request, subscription } from "./kinds.ts"

export const video = {
  video: {
    status: request<() => VideoToolchainStatus>(),
    install: request<() => VideoInstallResult>(),
    project: request<(docId: string) => VideoProjectInfo | null>(),
    render: request<(docId: string) => VideoRenderResult>(),
  },
  onVideoProgress: subscription<[progress: VideoProgress]>(),
}
