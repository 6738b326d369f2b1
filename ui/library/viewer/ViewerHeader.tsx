import {
  ArrowLeft,
  ExternalLink,
  History,
  MousePointer2,
  PanelRight,
  RotateCw,
  Sparkles,
  Trash2,
  UserRoundPlus,
  UsersRound,
} from "lucide-react"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { getBridge } from "../../bridge.ts"
import { problemLabel } from "../../collab/session/problems.ts"
import { dateText, factsLine } from "../../kit/display/facts.ts"
import { formatFileSize } from "../../kit/display/fileSize.ts"
import { Avatar } from "../../kit/icons/Avatar.tsx"
import { Button, cx, IconButton, SegmentedControl, Spinner, useBusy, wholeTextWhenCut } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import type { CloudDocBinding } from "../cloud/binding.ts"
import { KindIcon } from "../documentLook.tsx"
import { DownloadButton } from "./DownloadButton.tsx"
import { editingNote, sharingNote } from "./documentRights.ts"

export type ViewerMode = "edit" | "interact"

interface ViewerHeaderProps {
  doc: LibraryEntry
  collab: CloudDocBinding | undefined
  /** Undefined for documents that are not edited by pointing into them. */
  mode: ViewerMode | undefined
  onMode: (mode: ViewerMode) => void
  isReloading: boolean
  onReload: () => void
  onCoEdit: () => void
  onShare: () => void
  /** Of everybody who edits it, in place of this computer's own. */
  hasSharedHistory: boolean
  /** Absent where no earlier contents are kept. */
  onVersions: (() => void) | undefined
  onDelete: (() => void) | undefined
  showsChat: boolean
  onToggleChat: () => void
  onClose: () => void
}

const MAX_AVATARS = 4

export function ViewerHeader(props: ViewerHeaderProps) {
  const { doc, collab, mode, onMode, showsChat } = props
  // What the cloud has of it comes first.
  const [isOpening, openOutside] = useBusy(() => useAppStore.getState().openLibraryDocOutside(doc.id))
  return (
    <header className="pane-head doc-head">
      <IconButton title="Back to Library (Esc)" onClick={props.onClose}>
        <ArrowLeft className="i" />
      </IconButton>
      <KindIcon kind={doc.kind} />
      <div className="doc-name">
        <h1 className="cut" onMouseEnter={wholeTextWhenCut}>
          {doc.title}
        </h1>
        <p className="cut" onMouseEnter={wholeTextWhenCut}>
          {collab ? sharingNote(collab) : factsOf(doc)}
        </p>
      </div>
      {collab?.problem && (
        <span className="doc-offline" role="status" title={collab.problem}>
          {problemLabel(collab.problem)}
        </span>
      )}
      <Peers collab={collab} />
      {mode ? (
        <SegmentedControl
          label="What the pointer does"
          value={mode}
          onChange={onMode}
          options={[
            { value: "edit", label: "Edit with AI", icon: <Sparkles className="i i14" /> },
            { value: "interact", label: "Interact", icon: <MousePointer2 className="i i14" /> },
          ]}
        />
      ) : (
        <EditingNote kind={doc.kind} readOnly={collab?.readOnly === true} />
      )}
      <div className="pane-tools">
        {collab?.live && (
          <Button
            variant="ghost"
            size="sm"
            title="Co-edit the source together — live cursors, authorship, version history"
            onClick={props.onCoEdit}
          >
            <UsersRound className="i i14" /> Co-edit
          </Button>
        )}
        {collab?.cloudDoc.my_role === "owner" && (
          <IconButton title="Share with teammates" onClick={props.onShare}>
            <UserRoundPlus className="i" />
          </IconButton>
        )}
        <IconButton title="Reload the document" onClick={props.onReload}>
          <RotateCw className={cx("i", { turning: props.isReloading })} />
        </IconButton>
        {props.onVersions && (
          <IconButton
            title={
              props.hasSharedHistory
                ? "Version history — who changed what, and restore a version for everyone"
                : "Version history - browse and restore past versions"
            }
            onClick={props.onVersions}
          >
            <History className="i" />
          </IconButton>
        )}
        {getBridge()?.library?.openExternal ? (
          <IconButton title="Open in browser" onClick={openOutside}>
            {isOpening ? <Spinner /> : <ExternalLink className="i" />}
          </IconButton>
        ) : (
          <DownloadButton doc={doc} />
        )}
        {props.onDelete && (
          <IconButton title="Delete from Library" danger onClick={props.onDelete}>
            <Trash2 className="i" />
          </IconButton>
        )}
        <IconButton title={showsChat ? "Hide AI chat" : "Show AI chat"} active={showsChat} onClick={props.onToggleChat}>
          <PanelRight className="i" />
        </IconButton>
      </div>
    </header>
  )
}

function EditingNote({ kind, readOnly }: { kind: string; readOnly: boolean }) {
  const { label, title } = editingNote(kind, readOnly)
  return (
    <span className="doc-note" title={title}>
      {label}
    </span>
  )
}

function Peers({ collab }: { collab: CloudDocBinding | undefined }) {
  return collab?.peers.slice(0, MAX_AVATARS).map(({ clientId, name, email, avatarUrl, color }) => (
    <span key={clientId} title={`${name} is editing`}>
      <Avatar email={email} name={name} avatarUrl={avatarUrl} size={22} ring={color} />
    </span>
  ))
}

const factsOf = ({ file, createdAt, bytes }: LibraryEntry): string =>
  factsLine([file, dateText(createdAt), formatFileSize(bytes)])
