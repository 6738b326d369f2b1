import { useNow } from "../kit/display/useNow.ts"
import { shortTimeAgo } from "./shortTimeAgo.ts"

/** How old something in a list is, which goes on while the list stays as it is. */
export function ShortAge({ at }: { at: number | string }) {
  return shortTimeAgo(at, useNow())
}
