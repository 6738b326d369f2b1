import { ArrowRight, Workflow } from "lucide-react"
import { Button } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { openWorkflow } from "./openWorkflow.ts"
import { WorkspaceCard } from "./WorkspaceCard.tsx"
import type { CardOf } from "./workspaceCard.ts"

export function WorkflowCard({ card: { workflowId, name, action, stepTitles } }: { card: CardOf<"workflow"> }) {
  const workflow = useAppStore(({ workflows }) => workflows.find(({ id }) => id === workflowId))
  const steps = workflow ? workflow.steps.map(({ title }) => title) : stepTitles
  return (
    <WorkspaceCard icon={<Workflow className="i i14" />} title={`Workflow ${action} — ${workflow?.name ?? name}`}>
      <ol className="workflow-steps">
        {steps.map((title, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two steps may have one title
          <li key={index}>
            {index + 1}. {title}
          </li>
        ))}
      </ol>
      {!workflow && <p>This workflow has since been deleted.</p>}
      <footer>
        <Button variant="ghost" className="grow" disabled={!workflow} onClick={() => openWorkflow(workflowId)}>
          Open in Workflows <ArrowRight className="i i14" />
        </Button>
      </footer>
    </WorkspaceCard>
  )
}
