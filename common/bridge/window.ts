import type { HostResult } from "../records/account.ts"
import { message, request, shapedRequest, subscription } from "./kinds.ts"

export const window = {
  minimize: message(),
  setCompanion: shapedRequest<(on: unknown) => HostResult<{ companion: boolean }>, [on: boolean]>((on) => [
    Boolean(on),
  ]),
  toggleMaximize: message(),
  close: message(),
  isMaximized: request<() => boolean>(),
  onMaximizedChanged: subscription<[maximized: boolean]>(),
}
