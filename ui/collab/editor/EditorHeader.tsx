import { ArrowLeft, Check, Cloud, CloudOff, FileText, History, Palette } from "lucide-react"
import { Avatar } from "../../kit/icons/Avatar.tsx"
import { Button, cx, IconButton } from "../../kit/index.ts"
import { otherPeople } from "../session/otherPeople.ts"
import type { CollabPeer } from "../session/presence.ts"
import { ACCESS_ENDED, problemLabel } from "../session/problems.ts"
import type { ExchangeStatus } from "./useExchange.ts"

interface EditorHeaderProps {
  /** Absent where the viewer around the editor names the document. */
  heading: { readonly title: string; readonly line: string } | undefined
  /** False while there is no session to tell of. */
  isLive: boolean
  peers: readonly CollabPeer[]
  /** As whom one edits here. */
  email: string | undefined
  status: ExchangeStatus
  /** Why the last exchange has failed. */
  problem: string
  showsAuthors: boolean
  onToggleAuthors: () => void
  showsHistory: boolean
  onToggleHistory: () => void
  onJump: (peer: CollabPeer) => void
  onClose: () => void
}

const MAX_AVATARS = 5

const statuses = {
  saved: { label: "All changes saved", Icon: Check },
  saving: { label: "Saving…", Icon: Cloud },
  reconnecting: { label: "Reconnecting…", Icon: CloudOff },
} as const satisfies Record<ExchangeStatus, unknown>

export function EditorHeader(props: EditorHeaderProps) {
  const { heading, isLive, peers, status, problem, showsAuthors, showsHistory, onJump } = props
  const editorCount = otherPeople(peers, props.email).length + 1
  const { Icon } = statuses[status]
  const label = problem ? problemLabel(problem) : statuses[status].label
  return (
    <header className={cx("pane-head", { "with-title": heading !== undefined })}>
      <IconButton title={heading ? "Back to Library (Esc)" : "Back to the document (Esc)"} onClick={props.onClose}>
        <ArrowLeft className="i" />
      </IconButton>
      {heading ? (
        <>
          <FileText className="i" />
          <div className="grow">
            <h1 className="cut">{heading.title}</h1>
            <p className="cut">{heading.line}</p>
          </div>
        </>
      ) : (
        <p className="cut grow">Editing the source together · changes appear in the rendered view when you go back</p>
      )}
      <span className="peers">
        {peers.slice(0, MAX_AVATARS).map((peer) => {
          const { clientId, email, name, avatarUrl, color } = peer
          const title = `${name} is editing — click to jump to their cursor`
          return (
            <button key={clientId} type="button" aria-label={title} onClick={() => onJump(peer)}>
              <Avatar email={email} name={name} avatarUrl={avatarUrl} size={26} ring={color} title={title} />
            </button>
          )
        })}
      </span>
      {isLive && problem !== ACCESS_ENDED && (
        <span className="chip editors">
          <i className="dot ok" /> {editorCount > 1 ? `${editorCount} editing` : "only you"}
        </span>
      )}
      <Button
        variant="subtle"
        size="sm"
        className={cx({ on: showsAuthors })}
        aria-pressed={showsAuthors}
        title={showsAuthors ? "Hide authorship colours" : "Colour the text by who wrote it"}
        onClick={props.onToggleAuthors}
      >
        <Palette className="i i14" /> <span>Authors</span>
      </Button>
      <Button
        variant="subtle"
        size="sm"
        className={cx({ on: showsHistory })}
        aria-pressed={showsHistory}
        title="Version history"
        onClick={props.onToggleHistory}
      >
        <History className="i i14" /> <span>History</span>
      </Button>
      {isLive && (
        <span className={cx("chip exchange", status)} role="status" title={problem || label}>
          <Icon className="i i14" /> <span>{label}</span>
        </span>
      )}
    </header>
  )
}
