import { UNSPACED } from "./markdown/unspaced.ts"
import { searchForm } from "./searchFor.ts"

const HAS_UNSPACED = new RegExp(`[${UNSPACED}]`, "u")
const segmenter = new Intl.Segmenter(undefined, { granularity: "word" })

/** The words of a search, as `searchForm` has them. Languages that put no blanks between theirs have them apart as well. */
export const searchWords = (search: string): readonly string[] =>
  search
    .split(/\s+/)
    .filter(Boolean)
    .flatMap((part) => {
      const words = HAS_UNSPACED.test(part) ? [...segmenter.segment(part)].filter((word) => word.isWordLike) : []
      return words.length > 0 ? words.map((word) => word.segment) : [part]
    })
    .map(searchForm)
