import { useAppStore } from "../../state/store.ts"

export function openWorkflow(workflowId: string): void {
  const { setActiveRoutine, setActiveWorkflow, setNav } = useAppStore.getState()
  // The screen shows the active routine first, when there is one.
  setActiveRoutine("")
  setActiveWorkflow(workflowId)
  setNav("workflows")
}
