import type { ChatMessage } from "../../../common/records/chat.ts"
import { effortLabels } from "../../models/effortLabels.ts"
import { findModel } from "../../models/modelRows.ts"
import { useAppStore } from "../../state/store.ts"

/** Which model answers, where the user has left the choice to Auto. */
export function RoutedModel({ message: { routing, autoRoute, model } }: { message: ChatMessage }) {
  const name = useModelName(model ?? autoRoute?.model)
  if (routing) return <p className="routed">Choosing model…</p>
  if (!autoRoute) return null
  const { effort, why, fallback } = autoRoute
  return (
    <p className="routed" title={why}>
      {name}
      {effort && ` · ${effortLabels[effort]} thinking`}
      {fallback && " · Auto could not choose and used a balanced default"}
    </p>
  )
}

function useModelName(id: string | undefined): string {
  return useAppStore(({ byoModels, models, orAllModels }) => {
    const row = byoModels.find((model) => model.id === id) ?? findModel(id, models, orAllModels)
    return row?.name ?? id ?? ""
  })
}
