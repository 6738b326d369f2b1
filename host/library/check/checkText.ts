import type { TextKind } from "../../../common/fileKinds.ts"
import type { DocumentCheck } from "../../../common/records/tools.ts"
import { rewriteVendoredCdnImports } from "../threeImports.ts"
import { artifactBabel } from "./babel.ts"
import { checkScriptSyntax } from "./inlineScripts.ts"
import { docStructuralCheck } from "./structuralCheck.ts"
import { type AppSpace, checkPmrContract, type DocContractResult } from "./windowApiUse.ts"

export interface TextCheck {
  readonly structure: DocumentCheck
  /** Of scripts that cannot be parsed. */
  readonly syntaxErrors: readonly string[]
  readonly use: DocContractResult
}

/** What the text of a document tells without being run. Done by a worker. */
export function checkText(text: string, kind: TextKind, space?: AppSpace): TextCheck {
  const isHtml = kind === "html"
  const html = isHtml ? text : ""
  return {
    structure: docStructuralCheck(isHtml ? rewriteVendoredCdnImports(text) : text, kind),
    syntaxErrors: checkScriptSyntax(html, artifactBabel),
    use: checkPmrContract(html, space),
  }
}
