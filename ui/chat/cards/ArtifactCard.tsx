import { ArrowUpRight, ChevronDown, Code, Globe, LibraryBig } from "lucide-react"
import { useState } from "react"
import { artifactKindName, artifactNames } from "../../../common/artifactNames.ts"
import type { ChatArtifact } from "../../../common/records/chat.ts"
import type { DocKind } from "../../../common/records/library.ts"
import { FileTypeIcon } from "../../kit/icons/FileTypeIcon.tsx"
import { IconButton } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { ArtifactName } from "../artifacts/ArtifactName.tsx"
import { ArtifactView } from "../artifacts/ArtifactPanel.tsx"
import { useArtifactPlace } from "../artifacts/artifactPlace.ts"
import type { CardProps } from "./index.ts"

/** Something that the agent made. It opens beside the chat, or in place where there is no room beside it. */
export function ArtifactCard({ chatId, segment: { artifactId, title } }: CardProps<"artifact">) {
  const artifacts = useAppStore(({ chats }) => chats[chatId]?.artifacts)
  const artifact = artifacts?.find(({ id }) => id === artifactId)
  const place = useArtifactPlace()
  const [isOpen, setIsOpen] = useState(false)
  if (!artifacts || !artifact) return <AbsentArtifact title={title} />
  const { kind, docId } = artifact
  const { openArtifact, openLibraryDoc } = useAppStore.getState()
  const unfolds = place === "inline" && kind !== "doc"
  const open = () => {
    if (unfolds) setIsOpen(!isOpen)
    else if (place === "panel") openArtifact(artifactId)
    else if (docId) openLibraryDoc(docId)
  }
  return (
    <>
      <div className="artifact">
        <button type="button" aria-expanded={unfolds ? isOpen : undefined} onClick={open}>
          <ArtifactIcon artifact={artifact} />
          <span className="cut">
            <strong className="artifact-name">
              <ArtifactName title={artifact.title} name={artifactNames(artifacts).get(artifactId)} />
            </strong>
            <small>{artifactKindName(artifact)}</small>
          </span>
          {unfolds ? <ChevronDown className="i" /> : <ArrowUpRight className="i" />}
        </button>
        {docId && place === "panel" && (
          <IconButton title="Open in Library" onClick={() => openLibraryDoc(docId)}>
            <LibraryBig className="i i14" />
          </IconButton>
        )}
      </div>
      {unfolds && isOpen && (
        <div className="artifact-inline">
          <ArtifactView artifact={artifact} artifacts={artifacts} />
        </div>
      )}
    </>
  )
}

/** A shared chat brings its messages, not what was made in them. */
function AbsentArtifact({ title }: { title: string | undefined }) {
  return (
    <div className="artifact absent">
      <Code className="i" />
      <span className="cut">
        <strong className="cut">{title || "Something made in this chat"}</strong>
        <small>Opens only for whoever had it made</small>
      </span>
    </div>
  )
}

function ArtifactIcon({ artifact: { kind, docKind } }: { artifact: ChatArtifact }) {
  if (kind === "react") return <Code className="i" />
  if (kind === "html") return <Globe className="i" />
  if (docKind === "video") return <FileTypeIcon name="film.mp4" />
  // The kind of a document comes from the Library, which knows no others.
  return <FileTypeIcon kind={docKind === "pdf" ? "pdf" : ("docx" satisfies DocKind)} />
}
