import "./styles/index.css"
import "./kit/kit.css"
import "./shell/window.css"
import { createRoot } from "react-dom/client"
import { startAutomation } from "./automation/index.ts"
import { startCollaboration } from "./collab/index.ts"
import { startEngine } from "./engine/index.ts"
import { ErrorBoundary } from "./kit/ErrorBoundary.tsx"
import { acceptFilesAnywhere } from "./kit/fileDrop.ts"
import { initCrashReports, setCrashReportUser } from "./kit/reports.ts"
import { stepMarks } from "./kit/steppedMarks.ts"
import { AppRoot } from "./shell/root/AppRoot.tsx"
import { CrashScreen } from "./shell/root/CrashScreen.tsx"
import { firstLayoutReady } from "./shell/root/firstLayout.ts"
import { showAutopilotNotices } from "./shell/toasts/autopilotNotices.ts"
import { collectAutopilotQuestions } from "./shell/toasts/autopilotQuestions.ts"
import { useAppStore } from "./state/store.ts"
import { startCommandLineEngines } from "./terminals/index.ts"

void initCrashReports().then(followCrashReportUser)
acceptFilesAnywhere()
stepMarks()
collectAutopilotQuestions()
showAutopilotNotices()
startEngine()
startCommandLineEngines()
startAutomation()
startCollaboration()
void useAppStore.getState().initBackend()
void firstLayoutReady().then(() =>
  createRoot(document.getElementById("root")!).render(
    <ErrorBoundary instead={(error) => <CrashScreen error={error} />}>
      <AppRoot />
    </ErrorBoundary>,
  ),
)

function followCrashReportUser(): void {
  let reported = useAppStore.getState().account?.id
  void setCrashReportUser(reported)
  useAppStore.subscribe(({ account }) => {
    if (account?.id === reported) return
    reported = account?.id
    void setCrashReportUser(reported)
  })
}
