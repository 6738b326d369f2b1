import type { LucideIcon } from "lucide-react"
import type { ComponentType } from "react"
import { EmptyState } from "./kit/index.ts"

/** Stands where a view is not part of this build. */
export function emptyView<Props extends object = object>(title: string, Icon: LucideIcon): ComponentType<Props> {
  return () => (
    <main className="sheet blank">
      <EmptyState icon={<Icon className="i" />} title={title} />
    </main>
  )
}
