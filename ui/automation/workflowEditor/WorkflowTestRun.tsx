import { Play, Square, X } from "lucide-react"
import { nanoid } from "nanoid"
import { useInsertionEffect, useRef, useState } from "react"
import { messageOf } from "../../../common/failure.ts"
import type { Workflow } from "../../../common/records/automation.ts"
import type { ToolStep } from "../../../common/records/tools.ts"
import { MarkdownView, ToolStepList } from "../../chat/index.ts"
import { Button, cx, IconButton } from "../../kit/index.ts"
import { stopSteps } from "../../state/stopSteps.ts"
import { useAppStore } from "../../state/store.ts"
import { useUnsaved } from "../../state/unsaved/useUnsaved.ts"
import { scriptToolPermission } from "../../tools/permissions.ts"
import { TextField } from "../fields/TextField.tsx"
import { Overlay } from "../Overlay.tsx"
import { runWorkflowLocally } from "../workflows/runWorkflow.ts"
import { withBegun, withEnded } from "./traceSteps.ts"

const NO_INPUT = { text: "" }

interface WorkflowTestRunProps {
  workflow: Workflow
  onClose: () => void
}

/** Runs the workflow as it stands in the editor once, on this computer, and shows what it does. */
export function WorkflowTestRun({ workflow, onClose }: WorkflowTestRunProps) {
  const { name, steps } = workflow
  const folder = useAppStore(
    ({ chats, projects, activeChatId, activeProjectId }) =>
      chats[activeChatId]?.folder || projects.find(({ id }) => id === activeProjectId)?.path || "",
  )
  const { form, change } = useUnsaved(`run:new:${workflow.id}`, NO_INPUT)
  const { text: input } = form
  const { trace, result, isRunning, run, stop } = useTestRun(workflow, folder)
  return (
    <Overlay from="below" label="Test run">
      <header className="pane-head">
        <h1 title={`Test run · ${name}`}>Test run · {name}</h1>
        <small
          className="grow cut"
          title="Runs on this machine at the default permission posture: catastrophic commands and anything outside the working folder are refused."
        >
          {folder ? `Working folder: ${folder}` : "No working folder — tool steps will fail"}
        </small>
        <IconButton title="Close test run" onClick={onClose}>
          <X className="i" />
        </IconButton>
      </header>
      <div className="test-run">
        <div>
          <TextField
            first
            lines={4}
            label="Sample input"
            placeholder="Sample input passed to the workflow…"
            value={input}
            onChange={(text) => change({ text })}
          />
          {isRunning ? (
            <Button variant="danger" onClick={stop}>
              <Square className="i i14" /> Stop
            </Button>
          ) : (
            <Button
              disabled={!input.trim() || steps.length === 0}
              title={steps.length === 0 ? "Add a step first" : undefined}
              onClick={() => void run(input.trim())}
            >
              <Play className="i i14" /> Run workflow
            </Button>
          )}
        </div>
        <div className="trace">
          {trace.length === 0 && !result && <p className="hint">Enter an input and run to trace each step.</p>}
          {trace.length > 0 && <ToolStepList title="Steps of the test run" steps={trace} />}
          {result && (
            <section className={cx("result", result.kind)}>
              <h2>
                {result.kind === "bad" ? "Error" : "Output"}
                {result.kind === "cut-off" && " until you stopped the run"}
                {result.file && ` · ${result.file}`}
              </h2>
              {result.kind === "bad" ? <p>{result.text}</p> : <MarkdownView text={result.text} />}
            </section>
          )}
        </div>
      </div>
    </Overlay>
  )
}

interface TestResult {
  readonly kind: "ok" | "cut-off" | "bad"
  readonly text: string
  readonly file?: string | undefined
}

function useTestRun(workflow: Workflow, folder: string) {
  const [trace, setTrace] = useState<readonly ToolStep[]>([])
  const [result, setResult] = useState<TestResult | null>(null)
  const [isRunning, setIsRunning] = useState(false)
  const isStopped = useRef(false)
  const [caller] = useState(() => `test_${nanoid(8)}`)
  const stop = () => {
    isStopped.current = true
    stopSteps(caller)
  }
  // Other effects also end while the editor is only hidden, as it is behind the Routines tab.
  useInsertionEffect(
    () => () => {
      isStopped.current = true
      stopSteps(caller)
    },
    [caller],
  )

  const run = async (input: string) => {
    isStopped.current = false
    setTrace([])
    setResult(null)
    setIsRunning(true)
    try {
      const { ok, output, isCutOff, file, error } = await runWorkflowLocally(workflow, input, {
        folder,
        meta: { subAgentId: caller },
        callbacks: {
          onToolBegin: (call) => setTrace((steps) => withBegun(steps, call)),
          onToolEnd: ({ id }, result, isDone) => setTrace((steps) => withEnded(steps, id, result, isDone)),
          registerCancel() {},
        },
        isAborted: () => isStopped.current,
        gateTool: (name, args) => scriptToolPermission("auto", name, args, folder),
      })
      const kind = ok ? "ok" : isCutOff ? "cut-off" : "bad"
      setResult({ kind, text: kind === "bad" ? error || "failed" : output, file })
    } catch (error) {
      setResult({ kind: "bad", text: messageOf(error) })
    }
    setIsRunning(false)
  }
  return { trace, result, isRunning, run, stop }
}
