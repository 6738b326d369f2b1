import { djb2, pickByHash } from "../../../common/hash.ts"
import { type GroupColor, groupColorNames } from "../../../common/records/workspace.ts"

export const GROUP_COLORS: Readonly<Record<GroupColor, string>> = {
  jade: "#6AD4A3",
  blue: "#7AA2F7",
  mauve: "#B48EAD",
  amber: "#E6B45C",
  rose: "#E5728A",
  sky: "#82C8E5",
  lime: "#C4D67A",
  violet: "#B8A4FF",
  coral: "#E89C71",
  slate: "#9AA0A6",
}

const LINK_COLORS = groupColorNames.map((name) => GROUP_COLORS[name])

/** The colour in which everything shows that two chats are linked. */
export const linkPairColor = (a: string, b: string): string => linkClusterColor([a, b])

export function linkClusterColor(chatIds: readonly string[]): string {
  return pickByHash(LINK_COLORS, djb2([...chatIds].sort(byCodeUnits).join("|")))
}

const byCodeUnits = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)
