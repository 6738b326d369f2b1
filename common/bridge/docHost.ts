import type { BrowserShot } from "../records/tools.ts"
import { request } from "./kinds.ts"

export interface ArtifactCaptureOptions {
  readonly kind: "react" | "html"
  readonly source: string
  readonly data?: unknown
  readonly width: number
}

export const docHost = {
  docHost: {
    put: request<(key: string, html: string) => boolean>(),
    putReact: request<(key: string, code: string, data?: unknown) => boolean>(),
  },
  captureArtifact: request<(options: ArtifactCaptureOptions) => BrowserShot>(),
}
