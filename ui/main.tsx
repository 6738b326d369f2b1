import "./styles/index.css"
import "./shell/kit/kit.css"
import "./shell/window.css"
import { createRoot } from "react-dom/client"
import { startAutomation } from "./automation/index.ts"
import { startCollaboration } from "./collab/index.ts"
import { startEngine } from "./engine/index.ts"
import { initCrashReports, setCrashReportUser } from "./shell/reports.ts"
import { AppRoot } from "./shell/root/AppRoot.tsx"
import { CrashScreen } from "./shell/root/CrashScreen.tsx"
import { ErrorBoundary } from "./shell/root/ErrorBoundary.tsx"
import { acceptFilesAnywhere } from "./shell/root/fileDrop.ts"
import { showAutopilotNotices } from "./shell/toasts/autopilotNotices.ts"
import { collectAutopilotQuestions } from "./shell/toasts/autopilotQuestions.ts"
import { useAppStore } from "./state/store.ts"
import { startCommandLineEngines } from "./terminals/index.ts"

const HIDDEN_LOADING_MS = 150

void initCrashReports().then(followCrashReportUser)
acceptFilesAnywhere()
collectAutopilotQuestions()
showAutopilotNotices()
startEngine()
startCommandLineEngines()
startAutomation()
startCollaboration()
void useAppStore.getState().initBackend()
void signInSettled(HIDDEN_LOADING_MS).then(() =>
  createRoot(document.getElementById("root")!).render(
    <ErrorBoundary instead={(error) => <CrashScreen error={error} />}>
      <AppRoot />
    </ErrorBoundary>,
  ),
)

/** Mostly the host has answered before a first picture could be drawn, so that the loading view need not appear. */
function signInSettled(withinMs: number): Promise<void> {
  return new Promise((resolve) => {
    const stop = useAppStore.subscribe(({ auth }) => {
      if (auth.status !== "unknown") settle()
    })
    const timer = setTimeout(settle, withinMs)
    function settle() {
      stop()
      clearTimeout(timer)
      resolve()
    }
  })
}

function followCrashReportUser(): void {
  let reported = useAppStore.getState().account?.id
  void setCrashReportUser(reported)
  useAppStore.subscribe(({ account }) => {
    if (account?.id === reported) return
    reported = account?.id
    void setCrashReportUser(reported)
  })
}
