import "./terminalTile.css"
import { GripVertical, ListStart, SquareTerminal, X } from "lucide-react"
import { type HTMLAttributes, useEffect, useRef, useState, useSyncExternalStore } from "react"
import { keepFocus } from "../kit/focus.ts"
import { AnchoredPopover, cx, IconButton, MenuItem, wholeTextWhenCut } from "../kit/index.ts"
import { useAppStore } from "../state/store.ts"
import type { PromptMarker } from "./promptHistory.ts"
import { type TerminalState, terminalWidget } from "./terminalWidget.ts"

interface TerminalTileProps {
  terminalId: string
  /** One of several tiles: its header is the handle by which it is dragged. */
  tile?: boolean
  active: boolean
  onClose?: () => void
  headerDragProps?: HTMLAttributes<HTMLElement> | undefined
}

/** One terminal of the workspace. Closing the tile leaves its shell running. */
export function TerminalTile({ terminalId, tile = false, active, onClose, headerDragProps }: TerminalTileProps) {
  const session = useAppStore((state) => state.terminals[terminalId])
  const body = useRef<HTMLDivElement>(null)
  const hasFont = useTerminalFont()
  const widget = hasFont ? terminalWidget(terminalId) : undefined
  const { prompts, isAltScreen } = useSyncExternalStore(
    widget?.subscribe ?? neverChanges,
    widget?.state ?? (() => NOTHING_ENTERED),
  )
  const error = session?.error

  useEffect(() => (body.current && widget ? widget.showIn(body.current) : undefined), [widget])
  useEffect(() => {
    if (active) widget?.offerFocus()
  }, [widget, active])
  useEffect(() => {
    if (error) widget?.showError(error)
  }, [widget, error])

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the terminal inside takes the keys
    // biome-ignore lint/a11y/useKeyWithClickEvents: the terminal inside takes the keys
    <section
      className="terminal-tile"
      onClick={({ target }) => {
        // A press beside the terminal has taken the focus from it. The buttons have a use for that.
        if (target instanceof Element && !target.closest("button")) widget?.focus()
      }}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its buttons are pressed, not the bar itself */}
      <header className="pane-head" {...(tile ? headerDragProps : undefined)} onMouseDown={keepFocus}>
        {tile && <GripVertical className="i i14" />}
        <SquareTerminal className={cx("i", { lit: active })} />
        <h1 onMouseEnter={wholeTextWhenCut}>
          {session?.label || "Terminal"}
          {session?.cwd && (
            <small className="path" title={session.cwd}>
              <bdi>{session.cwd}</bdi>
            </small>
          )}
        </h1>
        <i className="grow" />
        {session && !session.isAlive ? (
          <span className="chip">Exited</span>
        ) : (
          <span className="chip">
            <i className="dot ok" /> Live
          </span>
        )}
        {prompts.length > 0 && (
          <PromptList
            prompts={prompts}
            isAltScreen={isAltScreen}
            onJump={(prompt) => widget?.jumpTo(prompt)}
            onClose={() => widget?.focus()}
          />
        )}
        <IconButton title="Send Ctrl+C" className="key" onClick={() => widget?.interrupt()}>
          ^C
        </IconButton>
        {onClose && (
          <IconButton title="Remove from workspace — the shell keeps running" data-closes-tile onClick={onClose}>
            <X className="i" />
          </IconButton>
        )}
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the terminal inside takes the keys */}
      <div ref={body} className="screen" onMouseDown={() => widget?.focus()} />
    </section>
  )
}

const NOTHING_ENTERED: TerminalState = { prompts: [], isAltScreen: false }
const neverChanges = () => () => {}

/** Lines that were measured in another font would keep the wrong height. */
function useTerminalFont(): boolean {
  const font = '13px "IBM Plex Mono"'
  const [isLoaded, setIsLoaded] = useState(() => document.fonts.check(font))
  useEffect(() => {
    let isGone = false
    if (!isLoaded) void document.fonts.load(font).finally(() => !isGone && setIsLoaded(true))
    return () => {
      isGone = true
    }
  }, [isLoaded])
  return isLoaded
}

interface PromptListProps {
  prompts: readonly PromptMarker[]
  isAltScreen: boolean
  onJump: (prompt: PromptMarker) => void
  onClose: () => void
}

/** What the user entered, and the way back to it. */
function PromptList({ prompts, isAltScreen, onJump, onClose }: PromptListProps) {
  const button = useRef<HTMLButtonElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const close = () => {
    setIsOpen(false)
    onClose()
  }
  const title = isAltScreen
    ? "Jump to a prompt — unavailable while a full-screen program is running"
    : `Jump to a prompt (${prompts.length})`
  return (
    <>
      <IconButton ref={button} title={title} aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        <ListStart className="i" />
      </IconButton>
      <AnchoredPopover
        anchorRef={button}
        open={isOpen}
        onClose={close}
        align="right"
        width={330}
        role="menu"
        className="prompts"
      >
        <p>
          {isAltScreen
            ? "A full-screen program is running, so it repaints one screen instead of keeping history. Your prompts are still listed and will be jumpable again once it exits."
            : "Everything you sent in this terminal, newest last."}
        </p>
        {isOpen &&
          prompts.map((prompt, index) => (
            <MenuItem
              key={prompt.id}
              disabled={isAltScreen}
              icon={<small>{index + 1}</small>}
              onClick={() => {
                close()
                onJump(prompt)
              }}
            >
              {prompt.text}
            </MenuItem>
          ))}
      </AnchoredPopover>
    </>
  )
}
