import { authorColor } from "../../../common/hash.ts"

/** Colours of others go into style sheets: anything but a plain colour is replaced by the one of their name. */
export function personColor(color: unknown, name: string): string {
  return typeof color === "string" && /^#[\da-f]{6}$/i.test(color) ? color : authorColor(name)
}
