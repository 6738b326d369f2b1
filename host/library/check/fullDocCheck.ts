import { messageOf } from "../../../common/failure.ts"
import type { TextKind } from "../../../common/fileKinds.ts"
import type { DocumentCheck } from "../../../common/records/tools.ts"
import { buildReport, type DocSmokeResult, summarizeSmoke } from "./checkReport.ts"
import type { TextCheck } from "./checkText.ts"
import type { AppSpace } from "./windowApiUse.ts"

export interface CheckSteps {
  checkText(text: string, kind: TextKind, space?: AppSpace): Promise<TextCheck>
  run(html: string): Promise<DocSmokeResult>
}

/** Checks a saved document by reading it and, when nothing wrong was found in its scripts, by running it. */
export async function fullDocCheck(
  { checkText, run }: CheckSteps,
  text: string,
  kind: TextKind,
  space?: AppSpace,
): Promise<DocumentCheck> {
  let complete = false
  const warnings: string[] = []
  try {
    const { structure, syntaxErrors, use } = await checkText(text, kind, space)
    if (kind !== "html") return structure
    complete = structure.complete
    warnings.push(...(structure.warnings ?? []), ...use.warnings)
    const errors = [...syntaxErrors, ...use.errors]
    if (errors.length > 0) return buildReport({ errors, warnings }, undefined, use)
    const result = await run(text)
    const found = summarizeSmoke(result)
    return buildReport({ errors: found.errors, warnings: [...warnings, ...found.warnings] }, result, use)
  } catch (error) {
    const warning = `the deeper document check could not run: ${messageOf(error).slice(0, 160)}`
    return { complete, warnings: [...warnings, warning] }
  }
}
