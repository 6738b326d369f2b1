import { ArrowUpRight, ChevronDown, Code, LibraryBig } from "lucide-react"
import { useEffect, useState } from "react"
import { artifactKindName, artifactNames } from "../../../common/artifactNames.ts"
import type { ChatArtifact } from "../../../common/records/chat.ts"
import type { CollabDocument } from "../../../common/records/cloudDocuments.ts"
import { listSharedWithMe } from "../../collab/calls.ts"
import { IconButton } from "../../kit/index.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"
import { ArtifactIcon } from "../artifacts/ArtifactIcon.tsx"
import { ArtifactName } from "../artifacts/ArtifactName.tsx"
import { ArtifactView } from "../artifacts/ArtifactView.tsx"
import { useArtifactPlace } from "../artifacts/artifactPlace.ts"
import type { CardProps } from "./index.ts"

/** Something that the agent made. It opens beside the chat, or in place where there is no room beside it. */
export function ArtifactCard({ chatId, segment }: CardProps<"artifact">) {
  const { artifactId } = segment
  const artifacts = useAppStore(({ chats }) => chats[chatId]?.artifacts)
  const artifact = artifacts?.find(({ id }) => id === artifactId)
  const place = useArtifactPlace()
  const [isOpen, setIsOpen] = useState(false)
  if (!artifacts || !artifact) return <OthersArtifact segment={segment} />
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
          <ArtifactFace artifact={artifact} name={artifactNames(artifacts).get(artifactId)} />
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

/** A shared chat brings its messages, not what was made in them. Documents of the server open for all who have access. */
function OthersArtifact({ segment }: Pick<CardProps<"artifact">, "segment">) {
  const { artifactId: id, title, cloudDocId = "" } = segment
  const document = useCloudDocument(cloudDocId)
  if (document) {
    const { title, doc_kind: docKind } = document
    const artifact: ChatArtifact = { id, title, kind: "doc", docKind, source: "", createdAt: 0, version: 1 }
    return (
      <div className="artifact">
        <button type="button" onClick={() => useAppStore.getState().openLibraryDoc(cloudDocId)}>
          <ArtifactFace artifact={artifact} />
          <ArrowUpRight className="i" />
        </button>
      </div>
    )
  }
  return (
    <div className="artifact absent">
      <Code className="i" />
      <span className="cut">
        <strong className="cut">{title || "Something made in this chat"}</strong>
        <small>{cloudDocId ? "Opens for whoever it is shared with" : "Opens only for whoever had it made"}</small>
      </span>
    </div>
  )
}

/** While the user has access to it. */
function useCloudDocument(id: string): CollabDocument | undefined {
  const own = useAppStore(({ cloudDocs }) => cloudDocs.find((document) => document.id === id))
  const [shared, setShared] = useState<readonly CollabDocument[]>([])
  const isOfOthers = id !== "" && !own
  useEffect(() => {
    if (isOfOthers) void quietly(listSharedWithMe()).then((documents = []) => setShared(documents))
  }, [isOfOthers])
  return own ?? shared.find((document) => document.id === id)
}

function ArtifactFace({ artifact, name }: { artifact: ChatArtifact; name?: string | undefined }) {
  return (
    <>
      <ArtifactIcon artifact={artifact} />
      <span className="cut">
        <strong className="artifact-name">
          <ArtifactName title={artifact.title} name={name} />
        </strong>
        <small>{artifactKindName(artifact)}</small>
      </span>
    </>
  )
}
