import type { ReactNode } from "react"

/** One block of a settings page: what it is about at the left, what one does about it at the right. */
export function TitledBlock({ title, desc, children }: { title: ReactNode; desc?: ReactNode; children?: ReactNode }) {
  return (
    <section className="titled">
      <h2>{title}</h2>
      {desc && <p>{desc}</p>}
      <div>{children}</div>
    </section>
  )
}
