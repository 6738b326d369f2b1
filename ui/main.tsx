import "./styles/index.css"
import "./shell/kit/kit.css"
import "./shell/window.css"
import { createRoot } from "react-dom/client"
import { startEngine } from "./engine/index.ts"
import { initCrashReports, setCrashReportUser } from "./shell/reports.ts"
import { AppRoot } from "./shell/root/AppRoot.tsx"
import { acceptFilesAnywhere } from "./shell/root/fileDrop.ts"
import { RootErrorBoundary } from "./shell/root/RootErrorBoundary.tsx"
import { listenToAutopilot } from "./shell/toasts/autopilotQuestions.ts"
import { useAppStore } from "./state/store.ts"

void initCrashReports().then(followCrashReportUser)
acceptFilesAnywhere()
listenToAutopilot()
startEngine()
createRoot(document.getElementById("root")!).render(
  <RootErrorBoundary>
    <AppRoot />
  </RootErrorBoundary>,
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
