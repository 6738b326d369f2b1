import "./cards.css"
import { FolderOutput, TriangleAlert } from "lucide-react"
import { useId } from "react"
import type { ToolApproval as Approval } from "../../../common/records/tools.ts"
import { Answers, AskedText } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { UnansweredRequest } from "./UnansweredRequest.tsx"

interface ToolApprovalProps {
  /** Of the tool that the agent wants to call. */
  name: string
  approval: Approval
  enabled: boolean
}

/** Asks whether the agent may make one call. The turn waits for the answer. */
export function ToolApproval({ name, approval, enabled }: ToolApprovalProps) {
  const id = useId()
  if (!enabled) return <UnansweredRequest />
  const { token, command, outside } = approval
  const danger = dangerOf(name, approval)
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset has a look of its own
    <div className="card asks" role="group" aria-label="Permission">
      {command && <AskedText id={id} text={command} />}
      <footer>
        {danger && (
          <em id={`${id}-danger`} className="mark bad">
            <TriangleAlert className="i i14" /> {danger}
          </em>
        )}
        {outside && (
          <em id={`${id}-outside`} className="mark">
            <FolderOutput className="i i14" /> Outside the working folder
          </em>
        )}
        <Answers
          refuse="Deny"
          agree="Allow"
          about={`${id}-danger ${id}-outside ${id}`}
          danger={danger !== undefined}
          onAnswer={(approved) => useAppStore.getState().resolveToolApproval(token, approved)}
        />
      </footer>
    </div>
  )
}

/** What could go wrong. Undefined for a call that asks for another reason. */
function dangerOf(name: string, { danger }: Approval): string | undefined {
  if (!danger) return undefined
  if (name === "create_workflow") return "Replaces a saved workflow"
  if (name === "write_routine") return "Replaces a routine’s prompt"
  if (name === "run_shell" || name.startsWith("delete_")) return "Deletes data"
  return "Sends or deletes something"
}
