import { firstVersionOf } from "../../../common/artifactNames.ts"
import type { ChatArtifact } from "../../../common/records/chat.ts"
import { DocumentPreview } from "./DocumentPreview.tsx"
import { HtmlArtifactFrame } from "./HtmlArtifactFrame.tsx"
import { ReactArtifactFrame } from "./ReactArtifactFrame.tsx"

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
