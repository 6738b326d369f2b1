import { Focus, Maximize, Minus, Plus } from "lucide-react"
import {
  memo,
  type PointerEvent,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from "react"
import type { Chat } from "../../../common/records/chat.ts"
import { IconButton } from "../../kit/index.ts"
import { textScale } from "../../kit/textScale.ts"
import { drawnParent } from "../../state/forkRows.ts"
import { useAppStore } from "../../state/store.ts"
import { type CanvasView, centredView, fittedView, zoomedView } from "./canvasView.ts"
import { ForkHoverCard } from "./ForkHoverCard.tsx"
import { ForkTreeLines } from "./ForkTreeLines.tsx"
import { ForkTreeNode, type ForkTreeNodeProps } from "./ForkTreeNode.tsx"
import {
  FORK_NODE_HEIGHT,
  FORK_NODE_WIDTH,
  type ForkTreeLayout,
  layoutForkTree,
  type NodePlace,
} from "./layoutForkTree.ts"

const WHEEL_STEP = 1.1
const BUTTON_STEP = 1.2
const HIDE_AFTER_MS = 240
const CARD = { width: 300, room: 300, gap: 12, margin: 8 }
const GRID_PX = 28

interface ForkTreeCanvasProps {
  chats: readonly Chat[]
  query: string
  /** Whether the search finds a chat. */
  isFound: (chat: Chat) => boolean
  /** Goes up when the selected chat shall come into the middle. */
  focusNonce: number
  onSelect: (chatId: string) => void
  onOpen: (chatId: string) => void
}

/** The drawing, which the user pushes around and zooms. */
export function ForkTreeCanvas({ chats, query, isFound, focusNonce, onSelect, onOpen }: ForkTreeCanvasProps) {
  const layout = useMemo(() => layoutForkTree(chats), [chats])
  const canvas = useRef<HTMLDivElement>(null)
  const { box, view, fitDrawing, centre, zoom, pushStart } = useCanvasView(canvas, layout)
  const { hoveredId, hover, stay, leave, hide } = useHovered()
  const { x, y, zoom: scale } = view

  const centreSelected = useCallback(
    () => centre(layout.byId.get(useAppStore.getState().activeChatId)),
    [centre, layout],
  )
  const focused = useRef(focusNonce)
  useEffect(() => {
    if (focused.current === focusNonce) return
    focused.current = focusNonce
    centreSelected()
  }, [focusNonce, centreSelected])

  const hovered = hoveredId ? layout.byId.get(hoveredId) : undefined
  const cardPlace = hovered && {
    left: inBox(x + (hovered.centerX + FORK_NODE_WIDTH / 2) * scale + CARD.gap, box.width - CARD.width - CARD.gap),
    top: inBox(y + hovered.topY * scale, box.height - CARD.room),
    maxHeight: box.height - 2 * CARD.margin,
  }
  return (
    <div
      ref={canvas}
      className="fork-canvas"
      style={{ backgroundSize: `${GRID_PX * scale}px ${GRID_PX * scale}px`, backgroundPosition: `${x}px ${y}px` }}
      onPointerDown={(event) => {
        hide()
        pushStart(event)
      }}
    >
      <div className="fork-drawing" style={{ transform: `translate(${x}px, ${y}px) scale(${scale})` }}>
        <Drawing {...{ chats, layout, query, isFound, onSelect, onOpen }} {...shownBlocks(view, box)} onHover={hover} />
      </div>
      {hoveredId && cardPlace && (
        <ForkHoverCard
          key={hoveredId}
          chatId={hoveredId}
          place={cardPlace}
          query={query}
          onOpen={onOpen}
          onStay={stay}
          onLeave={leave}
          onClose={hide}
        />
      )}
      <div className="fork-zoom" onPointerDown={(event) => event.stopPropagation()}>
        <IconButton title="Zoom out" onClick={() => zoom(1 / BUTTON_STEP)}>
          <Minus className="i i14" />
        </IconButton>
        <span>{Math.round(scale * 100)}%</span>
        <IconButton title="Zoom in" onClick={() => zoom(BUTTON_STEP)}>
          <Plus className="i i14" />
        </IconButton>
        <hr />
        <IconButton title="Fit to view" onClick={fitDrawing}>
          <Maximize className="i i14" />
        </IconButton>
        <IconButton title="Center selected" onClick={centreSelected}>
          <Focus className="i i14" />
        </IconButton>
      </div>
    </div>
  )
}

const inBox = (place: number, most: number) => Math.max(CARD.margin, Math.min(place, Math.max(CARD.margin, most)))

/** Only what is in view is drawn, in blocks, so that it is not drawn anew for each pixel that it is pushed. */
const BLOCK_PX = 1_000

interface Blocks {
  left: number
  right: number
  top: number
  bottom: number
}

const shownBlocks = ({ x, y, zoom }: CanvasView, { width, height }: { width: number; height: number }): Blocks => ({
  left: Math.floor(-x / zoom / BLOCK_PX),
  right: Math.ceil((width - x) / zoom / BLOCK_PX),
  top: Math.floor(-y / zoom / BLOCK_PX),
  bottom: Math.ceil((height - y) / zoom / BLOCK_PX),
})

const isWithin = ({ centerX, topY }: NodePlace, { left, right, top, bottom }: Blocks): boolean =>
  centerX + FORK_NODE_WIDTH / 2 >= left * BLOCK_PX &&
  centerX - FORK_NODE_WIDTH / 2 <= right * BLOCK_PX &&
  topY + FORK_NODE_HEIGHT >= top * BLOCK_PX &&
  topY <= bottom * BLOCK_PX

const Drawing = memo(function Drawing({
  chats,
  layout,
  query,
  isFound,
  left,
  right,
  top,
  bottom,
  ...actions
}: Pick<ForkTreeNodeProps, "query" | "onSelect" | "onOpen" | "onHover"> &
  Blocks & {
    chats: readonly Chat[]
    layout: ForkTreeLayout
    isFound: (chat: Chat) => boolean
  }) {
  const blocks = { left, right, top, bottom }
  const forkCounts = new Map<string, number>()
  for (const chat of chats) {
    const parent = drawnParent(chat, layout.byId)
    if (parent) forkCounts.set(parent, (forkCounts.get(parent) ?? 0) + 1)
  }
  return (
    <>
      <ForkTreeLines chats={chats} layout={layout} />
      {chats.map((chat) => {
        const place = layout.byId.get(chat.id)
        return (
          place &&
          isWithin(place, blocks) && (
            <ForkTreeNode
              key={chat.id}
              chat={chat}
              place={place}
              forkCount={forkCounts.get(chat.id) ?? 0}
              isRoot={!drawnParent(chat, layout.byId)}
              isFaded={!isFound(chat)}
              query={query}
              {...actions}
            />
          )
        )
      })}
    </>
  )
})

/** The place of the drawing in its box. It is fitted until the user moves it, and again when other chats are drawn. */
function useCanvasView(canvas: RefObject<HTMLDivElement | null>, layout: ForkTreeLayout) {
  const [box, setBox] = useState({ width: 0, height: 0 })
  const [view, setView] = useState<CanvasView>({ x: 0, y: 0, zoom: 1 })
  const isMoved = useRef(false)
  const drawnIds = useMemo(() => [...layout.byId.keys()].sort().join(), [layout])
  const { width, height } = layout

  const fitDrawing = useCallback(() => {
    if (box.width > 0 && box.height > 0) setView(fittedView(box, { width, height }))
  }, [box, width, height])

  useLayoutEffect(() => {
    const element = canvas.current
    if (!element) return
    const measure = () => setBox({ width: element.clientWidth, height: element.clientHeight })
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [canvas])

  // biome-ignore lint/correctness/useExhaustiveDependencies: other chats begin anew
  useLayoutEffect(() => {
    isMoved.current = false
  }, [drawnIds])
  // biome-ignore lint/correctness/useExhaustiveDependencies: also for drawings of one size
  useLayoutEffect(() => {
    if (!isMoved.current) fitDrawing()
  }, [fitDrawing, drawnIds])

  const move = useCallback((change: (view: CanvasView) => CanvasView) => {
    isMoved.current = true
    setView(change)
  }, [])

  // React listens to the wheel without the right to keep the page from scrolling.
  useEffect(() => {
    const element = canvas.current
    const onWheel = (event: WheelEvent) => {
      if (event.target instanceof Element && event.target.closest(".fork-card")) return // its text scrolls
      event.preventDefault()
      const { left, top } = element!.getBoundingClientRect()
      const at = { x: (event.clientX - left) / textScale(), y: (event.clientY - top) / textScale() }
      move((now) => zoomedView(now, event.deltaY < 0 ? WHEEL_STEP : 1 / WHEEL_STEP, at))
    }
    element?.addEventListener("wheel", onWheel, { passive: false })
    return () => element?.removeEventListener("wheel", onWheel)
  }, [canvas, move])

  const pushStart = ({ currentTarget, pointerId, clientX, clientY, button, target }: PointerEvent<HTMLElement>) => {
    if (button !== 0 || (target instanceof Element && target.closest(".fork-node"))) return
    currentTarget.setPointerCapture(pointerId)
    currentTarget.classList.add("pushed")
    const push = (event: globalThis.PointerEvent) => {
      const [dx, dy] = [event.clientX - clientX, event.clientY - clientY].map((way) => way / textScale())
      move(({ zoom }) => ({ zoom, x: view.x + dx!, y: view.y + dy! }))
    }
    const end = () => {
      currentTarget.classList.remove("pushed")
      currentTarget.removeEventListener("pointermove", push)
    }
    currentTarget.addEventListener("pointermove", push)
    currentTarget.addEventListener("lostpointercapture", end, { once: true })
  }

  return {
    box,
    view,
    fitDrawing,
    pushStart,
    centre: useCallback(
      (place: { centerX: number; topY: number } | undefined) => {
        if (place) move((now) => centredView(now, box, { x: place.centerX, y: place.topY + FORK_NODE_HEIGHT / 2 }))
      },
      [move, box],
    ),
    zoom: (factor: number) => move((now) => zoomedView(now, factor, { x: box.width / 2, y: box.height / 2 })),
  }
}

/** The chat whose card is shown. It stays for a moment, so that the pointer can reach the card. */
function useHovered() {
  const [hoveredId, setHoveredId] = useState<string | null>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const stay = useCallback(() => clearTimeout(timer.current), [])
  const leave = useCallback(() => {
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setHoveredId(null), HIDE_AFTER_MS)
  }, [])
  const hide = useCallback(() => {
    clearTimeout(timer.current)
    setHoveredId(null)
  }, [])
  const hover = useCallback(
    (chatId: string | null) => {
      if (chatId === null) return leave()
      stay()
      setHoveredId(chatId)
    },
    [stay, leave],
  )
  useEffect(() => stay, [stay])
  return { hoveredId, hover, stay, leave, hide }
}
