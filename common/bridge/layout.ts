import type { SavedLayout } from "../records/settings.ts"
import { request } from "./kinds.ts"

export const layout = {
  layout: {
    get: request<() => Partial<SavedLayout> | null>(),
    set: request<(layout: SavedLayout) => boolean>(),
  },
}
