import type { ReactNode } from "react"

interface TitledBlockProps {
  title: ReactNode
  desc?: ReactNode
  /** A button for the block as a whole, at its top right. */
  action?: ReactNode
  children?: ReactNode
}

/** One block of a settings page: what it is about at the left, what one does about it at the right. */
export function TitledBlock({ title, desc, action, children }: TitledBlockProps) {
  return (
    <section className="titled">
      <h2>{title}</h2>
      {desc && <p>{desc}</p>}
      <div>
        {action && <div className="titled-action">{action}</div>}
        {children}
      </div>
    </section>
  )
}
