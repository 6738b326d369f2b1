import type { ComponentProps, ReactNode } from "react"
import { IconButton, wholeTextWhenCut } from "../../kit/index.ts"
import { KindIcon } from "../documentLook.tsx"

interface DocCardProps {
  kind: string
  title: string
  /** The second line. */
  meta: ReactNode
  thumb: ReactNode
  onOpen: () => void
  hoverActions?: ReactNode
  footerRight?: ReactNode
  /** Badges on the picture. */
  corner?: ReactNode
}

/** A document as a picture with its name. Pressing it anywhere opens it. */
export function DocCard({ kind, title, meta, thumb, onOpen, hoverActions, footerRight, corner }: DocCardProps) {
  return (
    <article className="doc-card">
      <footer>
        <KindIcon kind={kind} />
        <h3>
          <button type="button" className="doc-open cut" dir="auto" onMouseEnter={wholeTextWhenCut} onClick={onOpen}>
            {title}
          </button>
        </h3>
        <p className="cut" onMouseEnter={wholeTextWhenCut}>
          {meta}
        </p>
        {footerRight}
      </footer>
      <div className="doc-picture">
        {thumb}
        {corner && <div className="doc-corner">{corner}</div>}
        {hoverActions && <div className="doc-actions">{hoverActions}</div>}
      </div>
    </article>
  )
}

/** A small button on the picture; its icon is the child. */
export function DocCardAction(props: ComponentProps<typeof IconButton>) {
  return <IconButton {...props} />
}
