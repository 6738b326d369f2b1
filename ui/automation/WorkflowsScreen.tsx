import "../chat/chat.css"
import "./automation.css"
import { Plus, Workflow as WorkflowIcon } from "lucide-react"
import { Activity, useEffect, useRef, useState } from "react"
import type { Workflow } from "../../common/records/automation.ts"
import { type Ask, Button, EmptyState, IconButton, SegmentedControl, useConfirmation } from "../shell/kit/index.ts"
import { useAppStore } from "../state/store.ts"
import { createRoutine } from "./routineEditor/newRoutineDraft.ts"
import { RoutineEditor } from "./routineEditor/RoutineEditor.tsx"
import { RoutineList } from "./routineEditor/RoutineList.tsx"
import { RoutinesEmptyState } from "./routineEditor/RoutinesEmptyState.tsx"
import { copyOfWorkflow, newWorkflow } from "./workflowEditor/newWorkflow.ts"
import { WorkflowEditor } from "./workflowEditor/WorkflowEditor.tsx"
import { WorkflowList } from "./workflowEditor/WorkflowList.tsx"

type Tab = "workflows" | "routines"

const SCHEDULES_RELOAD_MS = 20_000

export function WorkflowsScreen() {
  const [tab, setTab] = useShownTab()
  const [dialog, ask] = useConfirmation()
  const { workflow, open, create, duplicate, onDirtyChange } = useWorkflows(ask)
  const routine = useAppStore((state) => activeOf(state.routines, state.activeRoutineId))
  const isRoutineRunning = useAppStore((state) => state.routines.some(({ running }) => running))
  const { setActiveRoutine } = useAppStore.getState()
  useRefreshes()
  const createTitle = tab === "routines" ? "New routine" : "New workflow"

  return (
    <main className="sheet automation">
      <nav className="lists" aria-label="Workflows and routines">
        <header>
          <SegmentedControl
            label="What to show"
            value={tab}
            onChange={setTab}
            options={[
              { value: "workflows", label: "Workflows" },
              { value: "routines", label: "Routines", icon: isRoutineRunning && <i className="dot warn pulse" /> },
            ]}
          />
          <IconButton title={createTitle} onClick={() => (tab === "routines" ? void createRoutine() : create())}>
            <Plus className="i" />
          </IconButton>
        </header>
        <div className="entries">
          {tab === "workflows" ? (
            <WorkflowList activeId={workflow?.id} onSelect={open} />
          ) : (
            <RoutineList activeId={routine?.id} onSelect={setActiveRoutine} />
          )}
        </div>
      </nav>
      {/* What is hidden keeps its unsaved edits. */}
      <Activity mode={tab === "workflows" ? "visible" : "hidden"}>
        {workflow ? (
          <WorkflowEditor
            key={workflow.id}
            workflow={workflow}
            ask={ask}
            onDirtyChange={onDirtyChange}
            onDuplicate={duplicate}
          />
        ) : (
          <NoWorkflows onCreate={create} />
        )}
      </Activity>
      <Activity mode={tab === "routines" ? "visible" : "hidden"}>
        {routine ? (
          <RoutineEditor key={routine.id} routine={routine} onDeleted={() => setActiveRoutine("")} />
        ) : (
          <RoutinesEmptyState onCreate={() => void createRoutine()} />
        )}
      </Activity>
      {dialog}
    </main>
  )
}

function NoWorkflows({ onCreate }: { onCreate: () => void }) {
  const isLoaded = useAppStore((state) => state.workflowsLoaded)
  if (!isLoaded) return null
  return (
    <EmptyState
      icon={<WorkflowIcon className="i" />}
      title="No workflows yet"
      action={<Button onClick={onCreate}>New workflow</Button>}
    >
      Workflows chain AI steps and helper teams into one repeatable run — test it here, or schedule it as an automation.
    </EmptyState>
  )
}

/** The one that is named, else the first. */
const activeOf = <Item extends { readonly id: string }>(list: readonly Item[], id: string): Item | undefined =>
  list.find((item) => item.id === id) ?? list[0]

/** Whoever makes a routine or a workflow the active one elsewhere sees it here. */
function useShownTab() {
  const [tab, setTab] = useState<Tab>("workflows")
  const activeRoutineId = useAppStore((state) => state.activeRoutineId)
  const activeWorkflowId = useAppStore((state) => state.activeWorkflowId)
  const shownWorkflowId = useRef(activeWorkflowId)
  useEffect(() => {
    if (useAppStore.getState().routines.some(({ id }) => id === activeRoutineId)) setTab("routines")
  }, [activeRoutineId])
  useEffect(() => {
    if (activeWorkflowId !== shownWorkflowId.current) setTab("workflows")
    shownWorkflowId.current = activeWorkflowId
  }, [activeWorkflowId])
  return [tab, setTab] as const
}

function useWorkflows(ask: Ask) {
  const workflow = useAppStore((state) => activeOf(state.workflows, state.activeWorkflowId))
  const [edited, setEdited] = useState<{ readonly id: string; readonly isDirty: boolean }>()
  const isDirty = edited?.isDirty === true && edited.id === workflow?.id
  useUnloadGuard(isDirty)
  const { setActiveWorkflow, saveWorkflow } = useAppStore.getState()
  const unlessDirty = (onConfirm: () => void) => {
    if (!isDirty) return onConfirm()
    ask({
      title: "Discard unsaved changes?",
      message: "Your edits to this workflow haven’t been saved. Continuing will discard them.",
      confirmLabel: "Discard",
      onConfirm,
    })
  }
  const add = (added: Workflow) => unlessDirty(() => void saveWorkflow(added))
  return {
    workflow,
    onDirtyChange: setEdited,
    open: (id: string) => {
      if (id !== workflow?.id) unlessDirty(() => setActiveWorkflow(id))
    },
    create: () => add(newWorkflow()),
    duplicate: (draft: Workflow) => add(copyOfWorkflow(draft)),
  }
}

/** Lets the window ask before a reload or a close takes unsaved edits away. */
function useUnloadGuard(isDirty: boolean): void {
  useEffect(() => {
    if (!isDirty) return
    const hold = (event: BeforeUnloadEvent) => event.preventDefault()
    window.addEventListener("beforeunload", hold)
    return () => window.removeEventListener("beforeunload", hold)
  }, [isDirty])
}

function useRefreshes(): void {
  useEffect(() => {
    const { refreshConnectorStatus, refreshWorkflowSchedules } = useAppStore.getState()
    void refreshConnectorStatus()
    void refreshWorkflowSchedules()
    const timer = setInterval(() => void refreshWorkflowSchedules(), SCHEDULES_RELOAD_MS)
    return () => clearInterval(timer)
  }, [])
}
