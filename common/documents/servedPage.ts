import { atBodyStart, atHeadStart } from "./docInject.ts"
import appBridge from "./frame/appBridge.ts?script"
import CSP_REPORTER from "./frame/blockedResources.ts?script"
import DOC_CHECK_HARNESS from "./frame/checkStub.ts?script"
import { instrumentDocHtml, scriptTag } from "./inspectorTag.ts"
import { injectPreviewTheme } from "./previewPages.ts"

interface ServedPageOptions {
  /** Lets the viewer point into the document, in this colour: "r, g, b". */
  readonly inspectorAccent?: string | undefined
  /** For a run that nobody sees: the document's calls must have no effect. */
  readonly isCheck?: boolean
}

/** A document as frames get it: with the ways to its viewer, and ready to tell what it was not allowed to load. */
export function servedPage(html: string, { inspectorAccent, isCheck = false }: ServedPageOptions = {}): string {
  // The later a tag is put to the same place, the nearer it stands to the text before that place.
  let page = inspectorAccent === undefined ? html : instrumentDocHtml(html, inspectorAccent)
  page = injectPreviewTheme(page)
  if (!isCheck) page = atBodyStart(page, scriptTag("app-bridge", appBridge))
  // What the head asks for is blocked before the body begins.
  return atHeadStart(
    page,
    (isCheck ? scriptTag("check-harness", DOC_CHECK_HARNESS) : "") + scriptTag("csp-report", CSP_REPORTER),
  )
}
