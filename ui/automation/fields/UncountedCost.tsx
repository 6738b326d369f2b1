import { useModelLists } from "../../chat/pickers/useModelLists.ts"
import { isCostCounted, type ModelChoice } from "../../models/countedCost.ts"

/** Stands beside a spending limit that cannot hold, or may not. */
export function UncountedCost({ runs }: { runs: readonly ModelChoice[] }) {
  const lists = useModelLists()
  const counted = runs.map((run) => isCostCounted(run, lists))
  if (counted.every(Boolean)) return null
  return (
    <p className="hint warn">
      {counted.includes(false)
        ? `This limit cannot be counted: nobody tells what ${runs.length > 1 ? "one of the models" : "this model"} costs.`
        : "This limit can only be counted if the model's address tells what its answers cost."}
    </p>
  )
}
