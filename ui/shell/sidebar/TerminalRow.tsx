import { Terminal, X } from "lucide-react"
import { type CSSProperties, useEffect, useRef, useState } from "react"
import type { TerminalSession } from "../../../common/records/workspace.ts"
import { IconButton, RenameBox } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { Dot } from "./ChatStatusDot.tsx"
import { TERMINAL_DRAG } from "./headerDrop.ts"
import { type RowInTree, RowName, SidebarRow } from "./SidebarRow.tsx"

export function TerminalRow({ terminal, depth, ...place }: RowInTree & { terminal: TerminalSession; depth: 0 | 1 }) {
  const isActive = useAppStore(
    ({ ui }) => ui.activeTileId === terminal.id || (ui.solo?.kind === "terminal" && ui.solo.id === terminal.id),
  )
  const row = useRef<HTMLDivElement>(null)
  const [isRenaming, setIsRenaming] = useState(false)
  useEffect(() => {
    if (!isRenaming && document.activeElement === row.current) focusShell(terminal.id)
  }, [isRenaming, terminal.id])
  const finishRenaming = (typed: string | null) => {
    const label = typed?.trim()
    if (label) useAppStore.getState().setTerminalLabel(terminal.id, label)
    setIsRenaming(false)
  }
  const indent: CSSProperties & Record<"--in", string> = { "--in": `${14 * depth}px` }
  return (
    <SidebarRow
      {...place}
      ref={row}
      level={depth + 2}
      className="chat terminal"
      style={indent}
      title="Open terminal · drag onto a project or group · double-click to rename"
      aria-current={isActive ? "page" : undefined}
      draggable={!isRenaming}
      onDragStart={(event) => {
        event.dataTransfer.setData(TERMINAL_DRAG, terminal.id)
        event.dataTransfer.effectAllowed = "move"
      }}
      onClick={() => {
        useAppStore.getState().revealTile(terminal.id)
        focusShell(terminal.id)
      }}
      tools={
        !isRenaming && (
          <>
            {" "}
            <IconButton
              title="Close terminal"
              danger
              className="small"
              onClick={() => useAppStore.getState().closeTerminal(terminal.id)}
            >
              <X className="i i14" />
            </IconButton>
          </>
        )
      }
      onRename={() => setIsRenaming(true)}
    >
      <Terminal className="i i14" />
      {terminal.isAlive ? <Dot look="ok" means="Live" /> : <Dot means="Exited" />}
      {isRenaming ? (
        <RenameBox value={terminal.label} label="Terminal name" onDone={finishRenaming} />
      ) : (
        <RowName onRename={() => setIsRenaming(true)}>{terminal.label}</RowName>
      )}
    </SidebarRow>
  )
}

/** Who turns to a terminal that is on screen goes on typing there. One that comes on screen takes the focus by itself. */
function focusShell(terminalId: string): void {
  document.querySelector<HTMLElement>(`[data-shell="${terminalId}"] textarea`)?.focus()
}
