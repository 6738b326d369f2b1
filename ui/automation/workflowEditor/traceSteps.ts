import { recordOf } from "../../../common/json.ts"
import type { ToolStep } from "../../../common/records/tools.ts"
import type { TracedCall } from "../../engine/loop/agentLoop.ts"
import { toolTraceLabel } from "../../tools/labels.ts"

export function withBegun(steps: readonly ToolStep[], { id, name, owner, ...call }: TracedCall): readonly ToolStep[] {
  const label = toolTraceLabel(name, argumentsOf(call.arguments))
  return [...steps, { id, name, label, status: "running", ...(owner && { owner }) }]
}

/** A call that was refused ends without having begun, and has no row. */
export function withEnded(steps: readonly ToolStep[], callId: string, ok: boolean): readonly ToolStep[] {
  return steps.map((step) => (step.id === callId ? { ...step, status: ok ? "done" : "error" } : step))
}

function argumentsOf(text: string) {
  try {
    return recordOf(JSON.parse(text))
  } catch {
    return {}
  }
}
