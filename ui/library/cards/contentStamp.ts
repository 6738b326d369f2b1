import { fnv1a } from "../../../common/hash.ts"

/** Changes with the text. */
export const contentStamp = (text: string): string => (fnv1a(text) >>> 0).toString(36) + text.length.toString(36)
