import type { PageState } from "../../../common/documents/checkRecord.ts"
import type { DocumentCheck } from "../../../common/records/tools.ts"
import type { DocContractResult } from "./windowApiUse.ts"

/** What happened when a document was opened where nobody saw it. */
export type DocSmokeResult =
  /** It was not run, which says nothing about the document. */
  { readonly skipped: true; readonly reason: string } | { readonly failedToLoad: string } | DocRun

export interface DocRun extends PageState {
  readonly clicked: number
  readonly clickErrors: readonly { readonly label: string; readonly error: string }[]
  readonly pageErrors: readonly string[]
  readonly rejections: readonly string[]
  readonly consoleErrors: readonly string[]
  readonly cspViolations: readonly string[]
  readonly pmrCalls: readonly unknown[]
}

interface Findings {
  readonly errors: readonly string[]
  readonly warnings: readonly string[]
}

const runOf = (result: DocSmokeResult | undefined): DocRun | undefined =>
  result && "rendered" in result ? result : undefined

export function summarizeSmoke(result: DocSmokeResult | undefined): Findings {
  if (result && "failedToLoad" in result) {
    return { errors: [`the document failed to load: ${result.failedToLoad}`], warnings: [] }
  }
  const run = runOf(result)
  if (!run) return { errors: [], warnings: [] }
  const first = (found: readonly string[], count: number, text: string, length: number) =>
    found.slice(0, count).map((one) => `${text}: ${one.slice(0, length)}`)
  const clicks = run.clickErrors
    .slice(0, 6)
    .map(({ label, error }) => `clicking "${label.slice(0, 60) || "a control"}" threw: ${error.slice(0, 240)}`)
  const isApp = run.interactive === 0 && run.expectedInteractive
  return {
    errors: [
      ...first(run.pageErrors, 6, "uncaught error when the document loaded", 300),
      ...first(run.rejections, 4, "unhandled promise rejection", 300),
      ...clicks,
      ...first(run.cspViolations, 4, "blocked by the document security policy", 200),
      ...emptiness(run),
    ],
    warnings: [
      ...first(run.consoleErrors, 4, "console error", 240),
      ...(isApp ? ["no clickable controls were found, though the document looks like an app"] : []),
    ],
  }
}

function emptiness({ rendered, stuckLoading }: DocRun): string[] {
  if (!rendered) {
    return [
      "the document rendered nothing — <body> was still empty after load. Usually the script threw before it could build the UI.",
    ]
  }
  if (!stuckLoading) return []
  return [
    `the document is stuck on a loading state ("${stuckLoading.slice(0, 80)}") — after load it never showed real content. Something it awaits never resolves.`,
  ]
}

/** Warnings alone leave an HTML document complete. */
export function buildReport(
  { errors, warnings }: Findings,
  result?: DocSmokeResult,
  use?: DocContractResult,
): DocumentCheck {
  const run = runOf(result)
  return {
    complete: errors.length === 0,
    ...(errors.length > 0 && { errors }),
    ...(warnings.length > 0 && { warnings }),
    ...(run && { ran: { rendered: run.rendered, controlsClicked: run.clicked } }),
    ...(use?.usesPmr && { usesLiveFeatures: { collections: use.collections, connectors: use.connectors } }),
  }
}
