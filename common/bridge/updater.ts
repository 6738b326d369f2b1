import type { UpdaterState } from "../records/reports.ts"
import { request, subscription } from "./kinds.ts"

export const updater = {
  updater: {
    getState: request<() => UpdaterState>(),
    check: request<() => UpdaterState>(),
    restart: request<() => boolean>(),
    onState: subscription<[state: UpdaterState]>(),
  },
}
