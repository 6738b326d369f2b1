import { request } from "./kinds.ts"

export interface ArtifactCaptureOptions {
  readonly kind: "react" | "html"
  readonly source: string
  readonly data?: unknown
  readonly width: number
}

export interface ArtifactCapture {
  readonly ok: boolean
  /** A data URL. */
  readonly image?: string
  readonly truncated?: boolean
  readonly error?: string
  readonly [field: string]: unknown
}

export const docHost = {
  docHost: {
    put: request<(key: string, html: string) => boolean>(),
    putReact: request<(key: string, code: string, data?: unknown) => boolean>(),
  },
  captureArtifact: request<(options: ArtifactCaptureOptions) => ArtifactCapture>(),
}
