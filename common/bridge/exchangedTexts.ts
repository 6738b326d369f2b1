import type { ExchangedText } from "../records/cloudDocuments.ts"
import { request } from "./kinds.ts"

export const exchangedTexts = {
  /** By a key that names the copy on this computer. */
  exchangedTexts: {
    get: request<(key: string) => ExchangedText | null>(),
    put: request<(key: string, exchanged: ExchangedText) => void>(),
    drop: request<(key: string) => void>(),
  },
}
