import { type LucideIcon, MessagesSquare } from "lucide-react"
import type { ComponentType } from "react"
import { EmptyState } from "./kit/index.ts"
import { Sidebar } from "./sidebar/Sidebar.tsx"

/** Stands where a view is not part of this build. */
export function emptyView<Props extends object = object>(title: string, Icon: LucideIcon): ComponentType<Props> {
  return () => (
    <main className="sheet blank">
      <EmptyState icon={<Icon className="i" />} title={title} />
    </main>
  )
}

export const nothing: ComponentType = () => null

/** The sessions without the panels beside the sidebar. */
export function EmptyWorkspace() {
  return (
    <>
      <Sidebar />
      <main className="sheet blank">
        <EmptyState icon={<MessagesSquare className="i" />} title="Sessions" />
      </main>
    </>
  )
}
