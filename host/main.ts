import * as api from "./api/index.ts"
import * as attachments from "./attachments/index.ts"
import * as automation from "./automation/index.ts"
import * as browser from "./browser/index.ts"
import * as cli from "./cli/index.ts"
import * as credentials from "./credentials/index.ts"
import * as desktop from "./desktop/index.ts"
import * as files from "./files/index.ts"
import { startHarnessServer } from "./harness/harnessServer.ts"
import type { Host } from "./host.ts"
import * as library from "./library/index.ts"
import * as memory from "./memory/index.ts"
import * as models from "./models/index.ts"
import * as reports from "./reports/index.ts"
import * as terminals from "./terminals/index.ts"
import * as tools from "./tools/index.ts"
import * as window from "./window/index.ts"

/** The areas become ready in this order, and stop in it when the application quits. */
export function registerAreas(host: Host): void {
  reports.register(host)
  files.register(host)
  api.register(host)
  attachments.register(host)
  credentials.register(host)
  terminals.register(host)
  models.register(host, credentials.getCredentials())
  library.register(host)
  memory.register(host)
  automation.register(host)
  browser.register(host)
  desktop.register(host)
  tools.register(host)
  cli.register(host)
  window.register(host, () => {
    if (host.launch.harness) startHarnessServer(host, host.launch.harness.port)
  })
}
