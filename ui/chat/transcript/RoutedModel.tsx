import type { ChatMessage } from "../../../common/records/chat.ts"
import { effortLabels } from "../../models/effortLabels.ts"
import { useModelName } from "../cards/useModelName.ts"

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
