import { mergeTexts } from "../../../common/mergeTexts.ts"

/**
 * The text to store for a draft that began as `from`, now that the note's file holds `stored`. What another program has
 * written meanwhile stays.
 */
export const bodyToSave = (from: string, stored: string, draft: string): string =>
  // The vault drops blank lines around a text, which is nobody's change.
  stored.trim() === from.trim() ? draft : mergeTexts(from, stored, draft)
