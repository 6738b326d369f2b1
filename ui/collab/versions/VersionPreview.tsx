import { Undo2, X } from "lucide-react"
import { useEffect, useMemo, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { CollabVersion, FullCollabVersion } from "../../../common/records/coediting.ts"
import { Button, FailedState, IconButton, LoadingState, SegmentedControl } from "../../kit/index.ts"
import { getDocVersion } from "../calls.ts"
import { type AuthorRange, type CollabAuthor, decodeCollabSnapshot } from "../session/authorship.ts"
import { AuthorshipText, DiffText } from "./MarkedText.tsx"
import { relativeVersionTime } from "./versionTexts.ts"
import { diffWords, wordDiffCounts } from "./wordDiff.ts"

interface VersionPreviewProps {
  docId: string
  version: CollabVersion
  /** The text of the version before it. Null for the oldest. */
  previousMarkdown: string | null
  canEdit: boolean
  onRestore: (text: string) => void
  onClose: () => void
}

const tabs = [
  { value: "changes", label: "Changes" },
  { value: "authors", label: "Who wrote what" },
] as const

/** A saved version over the live document: what changed in it, or who wrote it. */
export function VersionPreview(props: VersionPreviewProps) {
  const { docId, version, previousMarkdown, canEdit, onRestore, onClose } = props
  const { loaded, error } = useVersion(docId, version.id)
  const [tab, setTab] = useState<(typeof tabs)[number]["value"]>("changes")
  const diff = useMemo(
    () => (loaded ? diffWords(previousMarkdown ?? "", loaded.markdown) : []),
    [loaded, previousMarkdown],
  )
  const authored = useMemo(() => (loaded ? authorshipOf(loaded) : null), [loaded])
  const { added, removed } = useMemo(() => wordDiffCounts(diff), [diff])
  return (
    <section className="version-preview" aria-label="Saved version">
      <header className="pane-head">
        <h2 className="cut">{version.label || "Auto-saved version"}</h2>
        <small>{relativeVersionTime(version.created_at)}</small>
        {tab === "changes" && added + removed > 0 && (
          <small className="counts">
            <ins>+{added}</ins> <del>−{removed}</del>
          </small>
        )}
        <i className="grow" />
        <SegmentedControl label="What is shown" value={tab} onChange={setTab} options={tabs} />
        {canEdit && loaded && (
          <Button size="sm" onClick={() => onRestore(loaded.markdown)}>
            <Undo2 className="i i14" /> Restore this version
          </Button>
        )}
        <IconButton title="Back to the live document" onClick={onClose}>
          <X className="i" />
        </IconButton>
      </header>
      <div className="version-text">
        {error ? (
          <FailedState title="This version could not be loaded">{error}</FailedState>
        ) : !loaded ? (
          <LoadingState />
        ) : (
          <div>
            {tab === "authors" && authored ? (
              <AuthorshipText {...authored} />
            ) : tab === "changes" && previousMarkdown !== null ? (
              <DiffText parts={diff} />
            ) : (
              loaded.markdown
            )}
          </div>
        )}
      </div>
      {tab === "authors" && authored && <Authors ranges={authored.ranges} />}
    </section>
  )
}

function useVersion(docId: string, versionId: string) {
  const [state, setState] = useState<{ readonly loaded?: FullCollabVersion; readonly error?: string }>({})
  useEffect(() => {
    let isOld = false
    const show = (next: typeof state) => !isOld && setState(next)
    show({})
    getDocVersion(docId, versionId).then(
      (loaded) => show({ loaded }),
      (error) => show({ error: messageOf(error) }),
    )
    return () => {
      isOld = true
    }
  }, [docId, versionId])
  return state
}

/** Null when the saved state cannot be read: the text is shown without its authors then. */
function authorshipOf({ state_b64 }: FullCollabVersion) {
  try {
    return decodeCollabSnapshot(state_b64)
  } catch {
    return null
  }
}

function Authors({ ranges }: { ranges: readonly AuthorRange[] }) {
  const people = new Map<string, CollabAuthor>()
  for (const { author } of ranges) if (author) people.set(author.email, author)
  if (people.size === 0) return null
  return (
    <footer className="author-chips">
      Authors
      {[...people.values()].map(({ email, name, color }) => (
        <span key={email}>
          <i style={{ background: color }} /> {name}
        </span>
      ))}
    </footer>
  )
}
