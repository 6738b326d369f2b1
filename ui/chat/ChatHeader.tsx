import { Bug, Ellipsis, Maximize2, Minimize2, PanelRight, UserRoundPlus, UsersRound, X } from "lucide-react"
import { type HTMLAttributes, type PointerEvent, useRef, useState } from "react"
import { ASSISTANT_CHAT_ID } from "../../common/records/workspace.ts"
import { otherPeople } from "../collab/session/otherPeople.ts"
import type { CollabPeer } from "../collab/session/presence.ts"
import { keepFocus } from "../kit/focus.ts"
import { Avatar } from "../kit/icons/Avatar.tsx"
import { AnchoredPopover, IconButton, MenuItem, wholeTextWhenCut } from "../kit/index.ts"
import { views } from "../shell/views.ts"
import { sharedDocOf } from "../state/sharingAccount.ts"
import { useAppStore } from "../state/store.ts"
import { BugReportDialog } from "./BugReportDialog.tsx"
import { VaultMenu } from "./VaultMenu.tsx"

export interface ChatHeaderProps {
  chatId: string
  dock: boolean
  fullscreen: boolean
  onFullscreen?: (() => void) | undefined
  onClose?: (() => void) | undefined
  /** Makes the header the handle by which its tile is dragged. */
  headerDragProps?: HTMLAttributes<HTMLElement> | undefined
  /** The others who have the shared chat open. */
  peers: readonly CollabPeer[]
  /** Whether the artifacts of the chat are on screen. */
  showsPanel: boolean
}

export function ChatHeader(props: ChatHeaderProps) {
  const { chatId, dock, fullscreen, onFullscreen, onClose, headerDragProps, peers, showsPanel } = props
  const title = useAppStore((state) => state.chats[chatId]?.title)
  const isDocumentChat = useAppStore((state) => Boolean(state.chats[chatId]?.libraryDocId))
  const Size = fullscreen ? Minimize2 : Maximize2
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its buttons are pressed, not the bar itself
    <header className="pane-head" {...headerDragProps} onPointerDown={keepFromDragging} onMouseDown={keepFocus}>
      <h1 onMouseEnter={wholeTextWhenCut}>{title}</h1>
      {isDocumentChat && <span className="chip">Library document</span>}
      <VaultMenu chatId={chatId} />
      <SharingMark chatId={chatId} peers={peers} />
      <i className="grow" />
      <div className="pane-tools">
        {!isDocumentChat && chatId !== ASSISTANT_CHAT_ID && <ShareButton chatId={chatId} />}
        {!dock && <PanelButton chatId={chatId} isOpen={showsPanel} />}
        <MoreMenu chatId={chatId} />
        {onFullscreen && (
          <IconButton title={fullscreen ? "Leave full screen" : "Full screen"} onClick={onFullscreen}>
            <Size className="i i14" />
          </IconButton>
        )}
        {onClose && (
          <IconButton title={dock ? "Close assistant" : "Remove from workspace"} data-closes-tile onClick={onClose}>
            <X className="i" />
          </IconButton>
        )}
      </div>
    </header>
  )
}

/** A press that slips on a button would otherwise drag the whole tile. */
function keepFromDragging({ currentTarget: header, target }: PointerEvent<HTMLElement>): void {
  if (!header.draggable || !(target instanceof Element && target.closest("button"))) return
  header.draggable = false
  const giveBack = () => {
    header.draggable = true
  }
  window.addEventListener("pointerup", giveBack, { once: true, capture: true })
}

const MAX_AVATARS = 4

function SharingMark({ chatId, peers }: Pick<ChatHeaderProps, "chatId" | "peers">) {
  const isShared = useAppStore(({ chats, account }) => sharedDocOf(chats[chatId], account) !== undefined)
  const isOwner = useAppStore((state) => state.chats[chatId]?.sharedRole === "owner")
  const owner = useAppStore((state) => state.chats[chatId]?.sharedOwner)
  const hasEnded = useAppStore((state) => state.chats[chatId]?.sharingEnded === true)
  const others = otherPeople(
    peers,
    useAppStore((state) => state.account?.email),
  )
  if (!isShared && !hasEnded) return null
  if (!isShared) {
    return (
      <span className="chip" title="This is your own copy now: nobody else gets what you write in it.">
        <UsersRound className="i i14" /> Access ended
      </span>
    )
  }
  return (
    <>
      {others.length > 0 && (
        <span className="avatars">
          {others.slice(0, MAX_AVATARS).map(({ clientId, email, name, avatarUrl, color }) => (
            <Avatar
              key={clientId}
              email={email}
              name={name}
              avatarUrl={avatarUrl}
              size={20}
              ring={color}
              title={`${name} is here`}
            />
          ))}
        </span>
      )}
      <span
        className="chip shared"
        title={isOwner ? "You shared this chat" : `Shared with you by ${owner || "a teammate"}`}
      >
        <UsersRound className="i i14" /> {others.length > 0 ? `${others.length + 1} here` : "Shared"}
      </span>
    </>
  )
}

function ShareButton({ chatId }: { chatId: string }) {
  const isShared = useAppStore(({ chats, account }) => sharedDocOf(chats[chatId], account) !== undefined)
  const [isOpen, setIsOpen] = useState(false)
  return (
    <>
      <IconButton
        title={isShared ? "Manage who is in this chat" : "Share this chat with a teammate"}
        onClick={() => setIsOpen(true)}
      >
        <UserRoundPlus className="i" />
      </IconButton>
      {isOpen && <views.ShareChatDialog chatId={chatId} onClose={() => setIsOpen(false)} />}
    </>
  )
}

function PanelButton({ chatId, isOpen }: { chatId: string; isOpen: boolean }) {
  const hasArtifacts = useAppStore((state) => Boolean(state.chats[chatId]?.artifacts.length))
  if (!hasArtifacts) return null
  const { openArtifact, closeArtifacts } = useAppStore.getState()
  return (
    <IconButton title="Artifacts" active={isOpen} onClick={() => (isOpen ? closeArtifacts() : openArtifact())}>
      <PanelRight className="i" />
    </IconButton>
  )
}

function MoreMenu({ chatId }: { chatId: string }) {
  const button = useRef<HTMLButtonElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const [isReporting, setIsReporting] = useState(false)
  const report = () => {
    setIsOpen(false)
    setIsReporting(true)
  }
  return (
    <>
      <IconButton ref={button} title="More" aria-haspopup="menu" aria-expanded={isOpen} onClick={() => setIsOpen(true)}>
        <Ellipsis className="i" />
      </IconButton>
      <AnchoredPopover
        anchorRef={button}
        open={isOpen}
        onClose={() => setIsOpen(false)}
        align="right"
        width={200}
        role="menu"
      >
        <MenuItem icon={<Bug className="i" />} onClick={report}>
          Report a bug
        </MenuItem>
      </AnchoredPopover>
      <BugReportDialog chatId={chatId} open={isReporting} onClose={() => setIsReporting(false)} />
    </>
  )
}
