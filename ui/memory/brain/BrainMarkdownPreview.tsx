import { useCallback, useMemo } from "react"
import { MarkdownView } from "../../chat/markdown/MarkdownView.tsx"
import { type DrawLink, OwnLinks } from "../../chat/markdown/ownLinks.ts"
import { BRAIN_ADDRESS, brainLinksToLinks, decodeTarget } from "../linkTargets.ts"

interface BrainMarkdownPreviewProps {
  content: string
  /** A link to another entry was pressed. */
  onOpenTitle: (title: string) => void
}

export function BrainMarkdownPreview({ content, onOpenTitle }: BrainMarkdownPreviewProps) {
  const text = useMemo(() => brainLinksToLinks(content), [content])
  const drawLink = useCallback<DrawLink>(
    (address, children) => {
      if (!address.startsWith(BRAIN_ADDRESS)) return undefined
      return (
        <a
          href={address}
          onClick={(event) => {
            event.preventDefault()
            onOpenTitle(decodeTarget(address.slice(BRAIN_ADDRESS.length)))
          }}
        >
          {children}
        </a>
      )
    },
    [onOpenTitle],
  )
  return (
    <OwnLinks value={drawLink}>
      <MarkdownView text={text} />
    </OwnLinks>
  )
}
