import { Maximize2, Minimize2, X } from "lucide-react"
import type { HTMLAttributes } from "react"
import { MobileBackButton } from "../mobile/mobilePane.tsx"
import { IconButton, wholeTextWhenCut } from "../shell/kit/index.ts"
import { useAppStore } from "../state/store.ts"

export interface ChatHeaderProps {
  chatId: string
  dock: boolean
  fullscreen: boolean
  onFullscreen?: (() => void) | undefined
  onClose?: (() => void) | undefined
  /** Makes the header the handle by which its tile is dragged. */
  headerDragProps?: HTMLAttributes<HTMLElement> | undefined
}

export function ChatHeader({ chatId, dock, fullscreen, onFullscreen, onClose, headerDragProps }: ChatHeaderProps) {
  const title = useAppStore((state) => state.chats[chatId]?.title)
  const Size = fullscreen ? Minimize2 : Maximize2
  return (
    <header className="pane-head" {...headerDragProps}>
      <MobileBackButton label="Back to chats" />
      <h1 onMouseEnter={wholeTextWhenCut}>{title}</h1>
      <i className="grow" />
      {onFullscreen && (
        <IconButton title={fullscreen ? "Leave full screen" : "Full screen"} onClick={onFullscreen}>
          <Size className="i i14" />
        </IconButton>
      )}
      {onClose && (
        <IconButton title={dock ? "Close assistant" : "Remove from workspace"} onClick={onClose}>
          <X className="i" />
        </IconButton>
      )}
    </header>
  )
}
