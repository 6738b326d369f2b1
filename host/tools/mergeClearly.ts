import { mergeTexts } from "../../common/mergeTexts.ts"

/** Undefined where both have changed the same words, so that somebody has to decide. */
export function mergeClearly(base: string, theirs: string, ours: string): string | undefined {
  let isClear = true
  const merged = mergeTexts(base, theirs, ours, () => {
    isClear = false
  })
  return isClear ? merged : undefined
}
