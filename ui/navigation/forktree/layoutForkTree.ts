import type { Chat } from "../../../common/records/chat.ts"
import { drawnParent, forksByParent } from "../../state/forkRows.ts"

export const FORK_NODE_WIDTH = 224
export const FORK_NODE_HEIGHT = 84
const FORK_SIBLING_GAP = 30
const FORK_LEVEL_GAP = 70
const FORK_ROOT_GAP = 64
const FORK_MARGIN = 48
const MIN_SIZE = { width: 360, height: 240 }

export interface NodePlace {
  readonly centerX: number
  readonly topY: number
}

export interface ForkTreeLayout {
  readonly byId: ReadonlyMap<string, NodePlace>
  /** Of the whole drawing, with its margins. */
  readonly width: number
  readonly height: number
}

type DrawnChat = Pick<Chat, "id" | "title" | "createdAt" | "parentChatId" | "linkedChatIds">

/**
 * Where the card of each chat stands: every chat centred over its forks, the trees side by side, older ones first, and
 * trees that are joined by links next to each other. Chats that are forks of each other in a ring get no place.
 */
export function layoutForkTree(chats: readonly DrawnChat[]): ForkTreeLayout {
  const drawn = new Map(chats.map((chat) => [chat.id, chat]))
  const forks = forksByParent(chats.toSorted(olderFirst))
  const forksOf = (id: string) => forks.get(id) ?? []

  const widths = new Map<string, number>()
  const measure = ({ id }: DrawnChat): number => {
    const below = forksOf(id).map(measure)
    const width = Math.max(FORK_NODE_WIDTH, sum(below) + FORK_SIBLING_GAP * (below.length - 1))
    widths.set(id, width)
    return width
  }
  const byId = new Map<string, NodePlace>()
  const place = (chat: DrawnChat, left: number, topY: number) => {
    const centerX = left + widths.get(chat.id)! / 2
    byId.set(chat.id, { centerX, topY })
    const below = forksOf(chat.id)
    const total = sum(below.map(({ id }) => widths.get(id)!)) + FORK_SIBLING_GAP * (below.length - 1)
    let x = centerX - total / 2
    for (const fork of below) {
      place(fork, x, topY + FORK_NODE_HEIGHT + FORK_LEVEL_GAP)
      x += widths.get(fork.id)! + FORK_SIBLING_GAP
    }
  }

  let left = FORK_MARGIN
  for (const root of withLinkedTogether(forks.get(undefined) ?? [], drawn)) {
    measure(root)
    place(root, left, FORK_MARGIN)
    left += widths.get(root.id)! + FORK_ROOT_GAP
  }
  if (byId.size === 0) return { byId, width: 2 * FORK_MARGIN, height: 2 * FORK_MARGIN }
  const lowest = Math.max(...[...byId.values()].map(({ topY }) => topY))
  return {
    byId,
    width: Math.max(MIN_SIZE.width, left - FORK_ROOT_GAP + FORK_MARGIN),
    height: Math.max(MIN_SIZE.height, lowest + FORK_NODE_HEIGHT + FORK_MARGIN),
  }
}

const olderFirst = (a: DrawnChat, b: DrawnChat) => a.createdAt - b.createdAt || a.title.localeCompare(b.title)
const sum = (numbers: readonly number[]): number => numbers.reduce((total, number) => total + number, 0)

/** The same roots, those whose trees are linked right after the oldest of them. */
function withLinkedTogether(roots: readonly DrawnChat[], drawn: ReadonlyMap<string, DrawnChat>): readonly DrawnChat[] {
  /** Leads from a root to another one of its cluster, and in the end to the one that stands for it. */
  const leaders = new Map(roots.map(({ id }) => [id, id]))
  const leaderOf = (id: string): string => {
    let leader = id
    while (leaders.get(leader) !== leader) leader = leaders.get(leader)!
    return leader
  }
  for (const chat of drawn.values()) {
    for (const linkedId of chat.linkedChatIds ?? []) {
      const linked = drawn.get(linkedId)
      const [from, to] = [rootOf(chat, drawn), linked && rootOf(linked, drawn)]
      if (to && leaders.has(from) && leaders.has(to)) leaders.set(leaderOf(from), leaderOf(to))
    }
  }
  const clusters = new Map<string, DrawnChat[]>()
  for (const root of roots) {
    const leader = leaderOf(root.id)
    clusters.set(leader, [...(clusters.get(leader) ?? []), root])
  }
  return [...clusters.values()].flat()
}

function rootOf(chat: DrawnChat, drawn: ReadonlyMap<string, DrawnChat>): string {
  const passed = new Set<string>()
  let current = chat
  for (;;) {
    passed.add(current.id)
    const parent = drawnParent(current, drawn)
    if (!parent || passed.has(parent)) return current.id
    current = drawn.get(parent)!
  }
}
