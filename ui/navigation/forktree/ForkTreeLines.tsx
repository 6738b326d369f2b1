import type { Chat } from "../../../common/records/chat.ts"
import { linkPairColor } from "../../kit/display/groupColors.ts"
import { cx } from "../../kit/index.ts"
import { drawnParent } from "../../state/forkRows.ts"
import { linkPairKey } from "../../state/links.ts"
import { useAppStore } from "../../state/store.ts"
import { FORK_NODE_HEIGHT, type ForkTreeLayout, type NodePlace } from "./layoutForkTree.ts"

/** The lines from each chat to its forks, which end behind the cards, and the arcs between linked chats, above them. */
export function ForkTreeLines({ chats, layout }: { chats: readonly Chat[]; layout: ForkTreeLayout }) {
  const { byId, width, height } = layout
  const selectedId = useAppStore((state) => state.activeChatId)
  const links = new Map(
    chats.flatMap(({ id, linkedChatIds = [] }) =>
      linkedChatIds
        .filter((other) => other !== id && byId.has(other) && byId.has(id))
        .map((other) => [linkPairKey(id, other), [id, other] as const]),
    ),
  )
  return (
    <>
      <svg width={width} height={height} aria-hidden="true">
        {chats.map((chat) => {
          const parent = drawnParent(chat, byId)
          const [from, to] = [byId.get(parent ?? ""), byId.get(chat.id)]
          const isNear = selectedId === chat.id || selectedId === parent
          return (
            from &&
            to && <path key={chat.id} className={cx("fork-edge", { near: isNear })} d={linkCurvePath(from, to)} />
          )
        })}
      </svg>
      <svg className="fork-arcs" width={width} height={height} aria-hidden="true">
        {[...links].map(([key, [first, second]]) => (
          <LinkArc
            key={key}
            pair={key}
            from={byId.get(first)!}
            to={byId.get(second)!}
            color={linkPairColor(first, second)}
          />
        ))}
      </svg>
    </>
  )
}

const MIN_BEND = 28

function linkCurvePath(from: NodePlace, to: NodePlace): string {
  const start = from.topY + FORK_NODE_HEIGHT
  const bend = Math.max(MIN_BEND, Math.abs(to.topY - start) / 2)
  return `M ${from.centerX} ${start} C ${from.centerX} ${start + bend}, ${to.centerX} ${to.topY - bend}, ${to.centerX} ${to.topY}`
}

function LinkArc({ pair, from, to, color }: { pair: string; from: NodePlace; to: NodePlace; color: string }) {
  const isConsulting = useAppStore((state) => state.consulting[pair] !== undefined)
  const rise = 30 + Math.min(120, 0.12 * Math.abs(to.centerX - from.centerX))
  const [fromY, toY] = [from.topY + FORK_NODE_HEIGHT / 2, to.topY + FORK_NODE_HEIGHT / 2]
  const control = `${(from.centerX + to.centerX) / 2} ${Math.min(fromY, toY) - rise}`
  const path = `M ${from.centerX} ${fromY} Q ${control} ${to.centerX} ${toY}`
  return <path className={cx("fork-arc", { consulting: isConsulting })} d={path} stroke={color} />
}
