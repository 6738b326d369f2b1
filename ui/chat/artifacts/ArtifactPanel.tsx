import "./artifacts.css"
import { LibraryBig, X } from "lucide-react"
import { useEffect, useRef, useState } from "react"
import { artifactNames, firstVersionOf } from "../../../common/artifactNames.ts"
import type { ChatArtifact } from "../../../common/records/chat.ts"
import { cx, IconButton, SegmentedControl, useBusy } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { CodeBlock } from "../markdown/CodeBlock.tsx"
import { CopyButton } from "../markdown/CopyButton.tsx"
import { ArtifactName } from "./ArtifactName.tsx"
import { DocumentPreview } from "./DocumentPreview.tsx"
import { HtmlArtifactFrame } from "./HtmlArtifactFrame.tsx"
import { ReactArtifactFrame } from "./ReactArtifactFrame.tsx"
import { saveArtifactToLibrary } from "./saveArtifactToLibrary.ts"

const NO_ARTIFACTS: readonly ChatArtifact[] = []

/** What the answers of a chat have made, one at a time. Nothing without artifacts. */
export function ArtifactPanel({ chatId, onClose }: { chatId: string; onClose?: () => void }) {
  const artifacts = useAppStore((state) => state.chats[chatId]?.artifacts ?? NO_ARTIFACTS)
  const activeId = useAppStore((state) => state.ui.activeArtifactId)
  const [showsCode, setShowsCode] = useState(false)
  const artifact = artifacts.find(({ id }) => id === activeId) ?? artifacts.at(-1)
  const views = useKeptViews(artifacts, artifact)
  if (!artifact) return null
  const hasCode = artifact.kind !== "doc"
  return (
    <section className="artifact-panel" aria-label="Artifacts">
      <header className="pane-head">
        <ArtifactTabs artifacts={artifacts} activeId={artifact.id} />
        {hasCode && (
          <SegmentedControl
            label="View"
            value={showsCode ? "code" : "preview"}
            onChange={(view) => setShowsCode(view === "code")}
            options={[
              { value: "preview", label: "Preview" },
              { value: "code", label: "Code" },
            ]}
          />
        )}
        {hasCode && <CopyButton text={() => artifact.source} />}
        <LibraryButton artifact={artifact} />
        {onClose && (
          <IconButton title="Close the panel" onClick={onClose}>
            <X className="i" />
          </IconButton>
        )}
      </header>
      <div className="artifact-body">
        {hasCode && showsCode && <CodeBlock code={artifact.source} label={artifact.kind === "html" ? "html" : "jsx"} />}
        {views.map(({ frame, artifact: view }) => (
          <div key={frame} className={cx("artifact-view", { away: view !== artifact || (hasCode && showsCode) })}>
            <ArtifactView artifacts={artifacts} artifact={view} />
          </div>
        ))}
      </div>
    </section>
  )
}

/** Each is a running page. */
const MOST_VIEWS = 6

interface KeptView {
  readonly frame: string
  readonly artifact: ChatArtifact
}

/** What was looked at stays, hidden, with all that was done and typed in it. A film would go on playing. */
function useKeptViews(artifacts: readonly ChatArtifact[], shown: ChatArtifact | undefined): readonly KeptView[] {
  const [lookedAt, setLookedAt] = useState<readonly KeptView[]>([])
  let views = lookedAt
  if (shown && lookedAt.at(-1)?.artifact !== shown) {
    const frame = lookedAt.find(({ artifact }) => artifact === shown)?.frame ?? frameFor(artifacts, shown)
    const kept = lookedAt.filter(
      (other) => other.frame !== frame && artifacts.includes(other.artifact) && other.artifact.docKind !== "video",
    )
    views = [...kept, { frame, artifact: shown }].slice(-MOST_VIEWS)
    setLookedAt(views)
  }
  // A frame that moves within the page loads anew, so their order never changes.
  return views.toSorted((a, b) => (a.frame < b.frame ? -1 : 1))
}

/** The newest version goes on in the frame of the one before; an older one that is looked at has its own. */
function frameFor(artifacts: readonly ChatArtifact[], artifact: ChatArtifact): string {
  const first = firstVersionOf(artifacts, artifact)
  const newest = artifacts.findLast((other) => firstVersionOf(artifacts, other) === first)
  return artifact === newest || artifact.docId ? first : `${first} ${artifact.id}`
}

interface ArtifactViewProps {
  artifact: ChatArtifact
  /** All of its chat. */
  artifacts: readonly ChatArtifact[]
}

/** The artifact itself, without anything around it. */
export function ArtifactView({ artifact, artifacts }: ArtifactViewProps) {
  const { title, source, data } = artifact
  const storage = firstVersionOf(artifacts, artifact)
  switch (artifact.kind) {
    case "react":
      return <ReactArtifactFrame code={source} data={data} title={title} storage={storage} />
    case "html":
      return <HtmlArtifactFrame source={source} title={title} storage={storage} />
    case "doc":
      return <DocumentPreview artifact={artifact} />
  }
}

function ArtifactTabs({ artifacts, activeId }: { artifacts: readonly ChatArtifact[]; activeId: string }) {
  const names = artifactNames(artifacts)
  const active = useRef<HTMLButtonElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: follows the chosen tab
  useEffect(() => void active.current?.scrollIntoView({ block: "nearest", inline: "nearest" }), [activeId])
  if (artifacts.length === 1) return <h1 className="grow">{artifacts[0]!.title}</h1>
  return (
    <div className="artifact-tabs" role="tablist">
      {artifacts.map(({ id, title }) => (
        <button
          key={id}
          ref={id === activeId ? active : undefined}
          type="button"
          role="tab"
          aria-selected={id === activeId}
          className={cx("artifact-name", { on: id === activeId })}
          title={names.get(id)}
          onClick={() => useAppStore.getState().openArtifact(id)}
        >
          <ArtifactName title={title} name={names.get(id)} />
        </button>
      ))}
    </div>
  )
}

function LibraryButton({ artifact }: { artifact: ChatArtifact }) {
  const { kind, docId } = artifact
  const [isSaving, save] = useBusy(() => saveArtifactToLibrary(artifact))
  if (kind === "doc" && docId) {
    return (
      <IconButton title="Open in Library" onClick={() => useAppStore.getState().openLibraryDoc(docId)}>
        <LibraryBig className="i" />
      </IconButton>
    )
  }
  if (kind !== "html") return null
  return (
    <IconButton title="Save to Library" disabled={isSaving} onClick={save}>
      <LibraryBig className="i" />
    </IconButton>
  )
}
