import { recordOf } from "../../../common/json.ts"
import type { ToolStep } from "../../../common/records/tools.ts"
import { shownOutput } from "../../../common/tools/shownOutput.ts"
import type { TracedCall } from "../../engine/loop/agentLoop.ts"
import { toolTrace } from "../../tools/labels.ts"

export function withBegun(steps: readonly ToolStep[], { id, name, owner, ...call }: TracedCall): readonly ToolStep[] {
  const trace = toolTrace(name, argumentsOf(call.arguments))
  return [...steps, { id, name, ...trace, status: "running", ...(owner && { owner }) }]
}

/** A call that was refused ends without having begun, and has no row. One that has failed says why. */
export function withEnded(
  steps: readonly ToolStep[],
  callId: string,
  result: string,
  ok: boolean,
): readonly ToolStep[] {
  const end = ok ? { status: "done" as const } : { status: "error" as const, output: shownOutput(result) }
  return steps.map((step) => (step.id === callId ? { ...step, ...end } : step))
}

function argumentsOf(text: string) {
  try {
    return recordOf(JSON.parse(text))
  } catch {
    return {}
  }
}
