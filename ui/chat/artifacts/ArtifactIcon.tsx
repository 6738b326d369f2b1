import { Code, Globe } from "lucide-react"
import type { ChatArtifact } from "../../../common/records/chat.ts"
import type { DocKind } from "../../../common/records/library.ts"
import { FileTypeIcon } from "../../kit/icons/FileTypeIcon.tsx"

export function ArtifactIcon({ artifact: { kind, docKind } }: { artifact: ChatArtifact }) {
  if (kind === "react") return <Code className="i" />
  if (kind === "html") return <Globe className="i" />
  if (docKind === "video") return <FileTypeIcon name="film.mp4" />
  // The kind of a document comes from the Library, which knows no others.
  return <FileTypeIcon kind={docKind === "pdf" ? "pdf" : ("docx" satisfies DocKind)} />
}
