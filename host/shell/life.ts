import { withTimeLimit } from "../timeLimit.ts"
import type { Life } from "./shell.ts"

export interface LifeParts {
  readonly description: Pick<Life, "version" | "locale" | "packaged">
  setName(name: string): void
  /** Done before anything is ready. */
  prepare(): Promise<void>
  /** False when the user stays on the page. */
  closeWindow(): Promise<boolean>
  /** Ends every process that the shell has started. */
  end(): Promise<void>
  exit(code: number): unknown
}

export interface RunningLife extends Life {
  /** Called when the main window shows its page; only the first time counts. */
  noteDrawn(): void
  /** Called when the main window has closed. */
  noteWindowClosed(): void
}

const SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"] as const
/** One Ctrl+C may arrive twice: from the terminal, and from the program that has started this one. */
const SAME_SIGNAL_MS = 1_000
const QUIT_STEPS_MS = 3_000

// Whoever reads the log may leave before the application does.
for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {})

export function createLife(parts: LifeParts): RunningLife {
  const ready = createMilestone()
  const drawn = createMilestone()
  const allClosedSteps: (() => void)[] = []
  const beforeQuitSteps: (() => unknown)[] = []
  const willQuitSteps: (() => void)[] = []
  let quitting: Promise<boolean> | null = null
  let exitCode = 0

  // The application lives until it quits, also while only its user or a locked key store is to be waited for.
  const stayAlive = setInterval(() => {}, 2 ** 30)

  async function begin(): Promise<void> {
    await parts.prepare()
    ready.reach()
  }

  let isSameSignal = false
  const quitOnSignal = () => {
    if (isSameSignal) return
    isSameSignal = true
    // On a busy computer the second one may have waited that long: it is heard before the immediate runs.
    const forget = () => void setImmediate(() => (isSameSignal = false))
    setTimeout(forget, SAME_SIGNAL_MS).unref()
    if (quitting)
      parts.exit(1) // asked again: whoever sits there does not want to wait
    else void quit()
  }
  for (const signal of SIGNALS) process.on(signal, quitOnSignal)

  function quit(): Promise<boolean> {
    quitting ??= quitInOrder().finally(() => {
      quitting = null
    })
    return quitting
  }

  async function quitInOrder(): Promise<boolean> {
    if (!(await parts.closeWindow())) return false
    const steps = Promise.all(beforeQuitSteps.map((step) => attempt(step)))
    await attempt(
      () => withTimeLimit(steps, QUIT_STEPS_MS, "Quitting without what has not stopped yet."),
      console.error,
    )
    for (const step of willQuitSteps) void attempt(step)
    await attempt(parts.end, console.error)
    for (const signal of SIGNALS) process.off(signal, quitOnSignal)
    clearInterval(stayAlive)
    parts.exit(exitCode)
    return true
  }

  return {
    ...parts.description,
    platform: process.platform,
    arch: process.arch,
    args: process.argv.slice(2),
    executable: process.execPath,
    canReopen: false,
    setName: parts.setName,
    begin: () => void begin(),
    onReady: ready.after,
    onDrawn: drawn.after,
    // There is no dock icon of our own, so nobody can ask for this.
    onActivate() {},
    onAllWindowsClosed: (fn) => void allClosedSteps.push(fn),
    onBeforeQuit: (fn) => void beforeQuitSteps.push(fn),
    onWillQuit: (fn) => void willQuitSteps.push(fn),
    quit,
    fail(reason) {
      console.error(reason)
      exitCode = 1
      void quit()
    },
    noteDrawn: drawn.reach,
    noteWindowClosed() {
      for (const step of allClosedSteps) void attempt(step)
    },
  }
}

/** Steps that wait for something that happens once. Later ones are taken at once. */
function createMilestone() {
  const steps: (() => unknown)[] = []
  let isReached = false
  return {
    after(step: () => unknown): void {
      if (isReached) void attempt(step, console.error)
      else steps.push(step)
    },
    reach(): void {
      if (isReached) return
      isReached = true
      for (const step of steps) void attempt(step, console.error)
    },
  }
}

async function attempt(step: () => unknown, report: (error: unknown) => void = () => {}): Promise<void> {
  try {
    await step()
  } catch (error) {
    report(error)
  }
}
