import type { BugReportAnswer } from "../../common/bridge/diagnostics.ts"
import type { BugReport } from "../../common/records/reports.ts"
import { withoutMiddle } from "../../common/withoutMiddle.ts"
import { writeAtomic } from "../files/writeAtomic.ts"
import type { Host } from "../host.ts"

/** Where crash reports go unless the environment names another address. Without one they are off. */
const BUILT_IN_DSN = ""

const TEXT_MAX = 4_000
const TRANSCRIPT_MAX = 500_000

/** Starts crash reporting and answers whether it is on. */
export function initDiagnostics({ shell: { crash, life }, launch }: Host): boolean {
  const dsn = process.env.PMR_SENTRY_DSN || BUILT_IN_DSN
  if (!dsn) return false
  try {
    return crash.start({
      dsn,
      release: `pelmora-react@${life.version}`,
      environment: launch.isDev ? "development" : "production",
    })
  } catch {
    return false
  }
}

/** A report that cannot go to the crash service is written into the user-data folder. */
export async function submitReport(host: Host, report: BugReport, isEnabled: boolean): Promise<BugReportAnswer> {
  const metadata = describeReport(report, host)
  const transcript = metadata.includedConversation
    ? withoutMiddle(report.conversation ?? "", TRANSCRIPT_MAX)
    : undefined
  if (isEnabled) {
    try {
      sendReport(host, metadata, transcript)
      return { ok: true, via: "sentry" }
    } catch {
      // The file below keeps it.
    }
  }
  const path = host.dataFile(`bug-reports/report-${Date.now()}.json`)
  try {
    const content = transcript === undefined ? metadata : { ...metadata, conversation: transcript }
    await writeAtomic(path, JSON.stringify(content, null, 2))
    return { ok: true, via: "file", path }
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}

function describeReport(report: BugReport, { shell: { life } }: Host) {
  const text = (value: unknown) => String(value ?? "").slice(0, TEXT_MAX)
  return {
    description: text(report.description),
    expected: text(report.expected),
    chatId: report.chatId || null,
    model: report.model || null,
    engine: report.engine || null,
    accountEmail: report.accountEmail || null,
    appVersion: life.version,
    platform: `${life.platform} ${life.arch}`,
    includedConversation: Boolean(report.includeConversation && report.conversation),
  }
}

function sendReport(host: Host, metadata: ReturnType<typeof describeReport>, transcript: string | undefined): void {
  const { description, accountEmail, chatId } = metadata
  host.shell.crash.send({
    message: `Bug report: ${description.slice(0, 100) || "(no description)"}`,
    level: "info",
    tags: { "report.type": "user_bug_report" },
    user: accountEmail ? { email: accountEmail } : undefined,
    context: metadata,
    attachment:
      transcript === undefined
        ? undefined
        : { filename: `conversation-${chatId ?? "chat"}.txt`, data: transcript, type: "text/plain" },
  })
}
