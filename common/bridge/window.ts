import { message, request, shapedRequest, subscription } from "./kinds.ts"

export const window = {
  minimize: message(),
  setCompanion: shapedRequest<(on: unknown) => boolean, [on: boolean]>((on) => [Boolean(on)]),
  toggleMaximize: message(),
  close: message(),
  isMaximized: request<() => boolean>(),
  onMaximizedChanged: subscription<[maximized: boolean]>(),
}
