import { useModelLists } from "../../chat/pickers/useModelLists.ts"
import { isCostCounted, type ModelChoice } from "../../models/countedCost.ts"

/** Stands beside a spending limit that cannot hold. */
export function UncountedCost({ runs }: { runs: readonly ModelChoice[] }) {
  const lists = useModelLists()
  if (runs.every((run) => isCostCounted(run, lists))) return null
  return (
    <p className="hint warn">
      This limit cannot be counted: nobody tells what {runs.length > 1 ? "one of the models" : "this model"} costs.
    </p>
  )
}
