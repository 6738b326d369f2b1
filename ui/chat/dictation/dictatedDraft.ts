import { appendDictation } from "./appendDictation.ts"

/** The draft while someone dictates: what stood there, the words that are certain, and those that may still change. */
export function dictatedDraft(base: string, committed: string, pending: string): string {
  return appendDictation(base, appendDictation(committed, pending))
}
