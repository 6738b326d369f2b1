import { request } from "./kinds.ts"

export interface ArtifactCaptureOptions {
  readonly kind: "react" | "html"
  readonly source: string
  readonly data?: unknown
  readonly width: number
}

export type ArtifactCapture =
  | {
      readonly ok: true
      readonly dataUrl: string
      readonly width: number
      readonly height: number
      /** The artifact is taller than the picture. */
      readonly truncated: boolean
    }
  | { readonly ok: false; readonly error: string }

export const docHost = {
  docHost: {
    put: request<(key: string, html: string) => boolean>(),
    putReact: request<(key: string, code: string, data?: unknown) => boolean>(),
  },
  captureArtifact: request<(options: ArtifactCaptureOptions) => ArtifactCapture>(),
}
