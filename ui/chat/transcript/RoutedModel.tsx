import type { ChatMessage } from "../../../common/records/chat.ts"
import { effortLabels } from "../../models/effortLabels.ts"
import { useModelName } from "../cards/useModelName.ts"

/** Which model answers, where the user has left the choice to Auto or another one takes the place of the chosen one. */
export function RoutedModel({ message: { routing, autoRoute, model, isStandIn } }: { message: ChatMessage }) {
  const name = useModelName(model ?? autoRoute?.model)
  if (routing) return <p className="routed">Choosing model…</p>
  if (!autoRoute) return isStandIn ? <p className="routed">{name}</p> : null
  const { effort, why, fallback } = autoRoute
  return (
    <p className="routed" title={why}>
      {name}
      {effort && ` · ${effortLabels[effort]} thinking`}
      {fallback && " · Auto could not choose and used a balanced default"}
    </p>
  )
}
