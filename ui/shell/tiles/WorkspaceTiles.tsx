import "./tiles.css"
import { type DragEvent, lazy, Suspense, useEffect, useRef, useState } from "react"
import type { Tile } from "../../../common/records/workspace.ts"
import { ChatPane } from "../../chat/ChatPane.tsx"
import { cx, LoadingState } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { Sidebar } from "../sidebar/Sidebar.tsx"
import { tileGridSize } from "./tileGridSize.ts"

const TerminalTile = lazy(async () => ({ default: (await import("../../terminals/TerminalTile.tsx")).TerminalTile }))

/** The sessions: the sidebar beside one chat, one terminal, or a grid of both. */
export function WorkspaceTiles() {
  const hasGrid = useAppStore(({ ui }) => ui.multiView && ui.tiles.length > 0)
  return (
    <>
      <Sidebar />
      <Suspense fallback={<LoadingState />}>{hasGrid ? <TileGrid /> : <SinglePanel />}</Suspense>
    </>
  )
}

function SinglePanel() {
  const chatId = useAppStore((state) => state.activeChatId)
  const isBlank = useAppStore((state) => !state.chats[state.activeChatId]?.messages.length)
  const terminalId = useAppStore(({ ui: { solo }, terminals }) =>
    solo?.kind === "terminal" && terminals[solo.id] ? solo.id : null,
  )
  if (terminalId) {
    return (
      <main className="sheet">
        <TerminalTile terminalId={terminalId} active onClose={() => useAppStore.getState().removeTile(terminalId)} />
      </main>
    )
  }
  return (
    <main className={cx("sheet", { blank: isBlank })}>
      <ChatPane chatId={chatId} active />
    </main>
  )
}

const DRAGGED_TILE = "text/tile"
/** Room for a head, some lines and the message box. A grid that needs more than it has scrolls. */
const LEAST_TILE = { width: 280, height: 280 }

function TileGrid() {
  const tiles = useAppStore((state) => state.ui.tiles)
  const fullscreenTileId = useAppStore((state) => state.ui.fullscreenTileId)
  const [dropId, setDropId] = useState<string | null>(null)
  const alone = tiles.find(({ id }) => id === fullscreenTileId)
  const shown = alone ? [alone] : tiles
  const { cols, rows } = tileGridSize(shown.length)
  const grid = {
    gridTemplateColumns: `repeat(${cols}, minmax(min(${LEAST_TILE.width}px, 100%), 1fr))`,
    gridTemplateRows: `repeat(${rows}, minmax(min(${LEAST_TILE.height}px, 100%), 1fr))`,
  }
  return (
    <main className="sheet">
      <div className="tiles" style={grid} data-focus-home=".tile.active .draft">
        {shown.map((tile) => (
          <GridTile
            key={tile.id}
            tile={tile}
            isAlone={alone !== undefined}
            isDropPlace={dropId === tile.id}
            onDropPlace={setDropId}
          />
        ))}
      </div>
    </main>
  )
}

/** Whoever closes a tile beside theirs goes on where they are. */
const closesTile = (pressed: EventTarget) =>
  pressed instanceof Element && pressed.closest("[data-closes-tile]") !== null

interface GridTileProps {
  tile: Tile
  isAlone: boolean
  isDropPlace: boolean
  onDropPlace: (tileId: string | null) => void
}

function GridTile({ tile: { id, kind }, isAlone, isDropPlace, onDropPlace }: GridTileProps) {
  const isActive = useAppStore((state) => state.ui.activeTileId === id)
  const name = useAppStore(({ chats, terminals }) => chats[id]?.title ?? terminals[id]?.label)
  const { selectTile, swapTiles, removeTile, toggleFullscreen } = useAppStore.getState()
  const close = () => removeTile(id)
  const tile = useRef<HTMLElement>(null)
  useEffect(() => {
    // Under the pointer it stays where it is, or the press that chose it would end on something else.
    if (isActive && !tile.current?.matches(":active"))
      tile.current?.scrollIntoView({ block: "nearest", inline: "nearest" })
  }, [isActive])
  const headerDragProps = isAlone
    ? undefined
    : {
        draggable: true,
        onDragStart: (event: DragEvent) => {
          event.dataTransfer.setData(DRAGGED_TILE, id)
          event.dataTransfer.effectAllowed = "move"
        },
        onDragEnd: () => onDropPlace(null),
      }
  const accepts = (event: DragEvent) => !isAlone && event.dataTransfer.types.includes(DRAGGED_TILE)
  return (
    <section
      ref={tile}
      aria-label={name}
      className={cx("tile", { active: isActive, "drop-place": isDropPlace })}
      onMouseDownCapture={({ target }) => !isActive && !closesTile(target) && selectTile(id)}
      onFocusCapture={() => !isActive && selectTile(id)}
      onDragOver={(event) => {
        if (!accepts(event)) return
        event.preventDefault()
        event.dataTransfer.dropEffect = "move"
        if (!isDropPlace) onDropPlace(id)
      }}
      onDragLeave={(event) => {
        const isInside = event.relatedTarget instanceof Node && event.currentTarget.contains(event.relatedTarget)
        if (isDropPlace && !isInside) onDropPlace(null)
      }}
      onDrop={(event) => {
        if (!accepts(event)) return
        event.preventDefault()
        onDropPlace(null)
        const dragged = event.dataTransfer.getData(DRAGGED_TILE)
        if (dragged && dragged !== id) swapTiles(dragged, id)
      }}
    >
      {kind === "chat" ? (
        <ChatPane
          chatId={id}
          tile
          active={isActive}
          fullscreen={isAlone}
          onClose={close}
          onFullscreen={() => toggleFullscreen(id)}
          headerDragProps={headerDragProps}
        />
      ) : (
        // The first terminal fetches its program. The tiles beside it stay, with what is being written there.
        <Suspense fallback={<LoadingState />}>
          <TerminalTile terminalId={id} tile active={isActive} onClose={close} headerDragProps={headerDragProps} />
        </Suspense>
      )}
    </section>
  )
}
