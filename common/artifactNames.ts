import type { ChatArtifact } from "./records/chat.ts"

/**
 * The artifacts with names that tell them apart: of several with one title, later ones say which version they are. A
 * document that was saved as Word and as PDF is two files and no two versions.
 */
export function artifactNames(artifacts: readonly ChatArtifact[]): ReadonlyMap<string, string> {
  const counts = new Map<string, number>()
  return new Map(
    artifacts.map(({ id, title, docKind = "html" }) => {
      const file = `${title}.${docKind}`
      const count = (counts.get(file) ?? 0) + 1
      counts.set(file, count)
      return [id, count === 1 ? title : `${title} v${count}`]
    }),
  )
}

/** The id of what an artifact is a version of: the first one of its name and kind, or the document that it shows. */
export function firstVersionOf(artifacts: readonly ChatArtifact[], { id, kind, title, docId }: ChatArtifact): string {
  return docId ?? artifacts.find((other) => other.kind === kind && other.title === title)?.id ?? id
}

const kindNames: Readonly<Record<ChatArtifact["kind"], string>> = {
  react: "Interactive",
  html: "Web page",
  doc: "Document",
}

export const artifactKindName = ({ kind, docKind }: ChatArtifact): string =>
  docKind === "video" ? "Video" : kindNames[kind]
