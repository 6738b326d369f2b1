import { useCallback, useEffect, useRef, useState } from "react"
import type { InspectCommand } from "../../../common/documents/inspectMessages.ts"
import { injectPreviewInspector } from "../../../common/documents/inspectorTag.ts"
import { accentRgbTriple, markdownPreviewHtml, previewHtml } from "../../../common/documents/previewPages.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { libraryDocUrl, readLibraryDoc } from "../../engine/libraryDocs.ts"
import { useAppStore } from "../../state/store.ts"

const SPIN_MS = 350

interface DocumentPage {
  readonly doc: LibraryEntry
  /** The viewer can point into the document. */
  readonly editable: boolean
  /** The frame gets its text from a live session. */
  readonly streams: boolean
  readonly postInspect: (command: InspectCommand) => void
}

/** What the frame of a document loads, and how it is brought up to date when the document has changed. */
export function useDocumentPage({ doc, editable, streams, postInspect }: DocumentPage) {
  const { id, kind, title } = doc
  const accent = useAppStore((state) => state.settings.accent)
  const [reloads, setReloads] = useState(0)
  const [isReloading, setIsReloading] = useState(false)
  /** The document's own text, where no host serves it. */
  const [text, setText] = useState<string | null>(null)
  const patched = useRef<string | null>(null)
  const query = { inspect: editable, accentRgb: accentRgbTriple(accent), ...(reloads > 0 && { v: reloads }) }
  const address = kind === "video" ? null : libraryDocUrl(id, query)
  const isServed = address !== null || kind === "video"

  useEffect(() => {
    if (isServed) return
    let isOld = false
    void readLibraryDoc(id).then((read) => !isOld && setText(read ?? ""))
    return () => {
      isOld = true
    }
  }, [isServed, id])

  /** Keeps the place where the reader is. False: the document has to be loaded again. */
  const patchInPlace = useCallback(async () => {
    if (streams) return true
    if (kind !== "markdown" && kind !== "html") return false
    const now = await readLibraryDoc(id)
    // Scripts that arrive in a patch would not run.
    if (!now || (kind === "html" && /<script[\s>]/i.test(now))) return false
    if (now !== patched.current) {
      patched.current = now
      postInspect({ type: "patch", html: kind === "markdown" ? markdownPreviewHtml(now, title) : now })
    }
    return true
  }, [streams, kind, id, title, postInspect])

  const refresh = useCallback(
    async (manual = false) => {
      if (manual) setIsReloading(true)
      const isPatched = !manual && kind !== "video" && (await patchInPlace())
      if (!isPatched && isServed) setReloads((count) => count + 1)
      if (!isServed) setText((await readLibraryDoc(id)) ?? "")
      if (manual) setTimeout(() => setIsReloading(false), SPIN_MS)
    },
    [patchInPlace, isServed, kind, id],
  )

  const preview = text === null ? null : previewHtml(kind, text, title)
  return {
    address,
    /** Stands in for the address without a host; null while it is not there. */
    page: preview !== null && editable && kind !== "docx" ? injectPreviewInspector(preview, accent) : preview,
    reloads,
    isReloading,
    refresh,
    forgetPatch: () => {
      patched.current = null
    },
  }
}
