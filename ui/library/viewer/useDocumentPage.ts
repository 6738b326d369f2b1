import { useCallback, useEffect, useRef, useState } from "react"
import type { InspectCommand } from "../../../common/documents/inspectMessages.ts"
import { injectPreviewInspector } from "../../../common/documents/inspectorTag.ts"
import { accentRgbTriple, previewHtml } from "../../../common/documents/previewPages.ts"
import { isTextKind } from "../../../common/fileKinds.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { libraryDocUrl, readLibraryDoc } from "../../engine/libraryDocs.ts"
import { wait } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"

const SPIN_MS = 350
/** So long a newer page waits for somebody who writes in the one before. */
const WRITING_PATIENCE_MS = 60_000
const WRITING_LOOK_MS = 250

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
  /** What the frame shows, as far as it can be compared. */
  const shown = useRef<Promise<string | null>>(null)
  const patch = useRef<InspectCommand>(null)
  /** The reader is at a field of the page, with something written. */
  const isWriting = useRef(false)
  const query = { inspect: editable, accentRgb: accentRgbTriple(accent), ...(reloads > 0 && { v: reloads }) }
  const address = kind === "video" ? null : libraryDocUrl(id, query)
  const isServed = address !== null || kind === "video"

  // Before the frame asks for the document: what is written meanwhile then counts as a change.
  const noteShown = useCallback(() => {
    shown.current = isTextKind(kind) ? readLibraryDoc(id) : null
    patch.current = null
  }, [kind, id])
  useEffect(noteShown, [noteShown])

  useEffect(() => {
    if (isServed) return
    let isOld = false
    void readLibraryDoc(id).then((read) => !isOld && setText(read ?? ""))
    return () => {
      isOld = true
    }
  }, [isServed, id])

  /** Keeps what the reader has entered, and their place. False: the document has to be loaded again. */
  const patchInPlace = useCallback(async () => {
    if (streams) return true
    if (!shown.current) return false
    const [before, now] = [await shown.current, await readLibraryDoc(id)]
    if (!now) return false
    if (now === before) return true
    const html = previewHtml(kind, now, title)
    // Only documents that can be edited take a patch, and scripts that arrive in one would not run.
    if (!editable || !html || /<script[\s>]/i.test(html)) return false
    shown.current = Promise.resolve(now)
    patch.current = { type: "patch", html }
    postInspect(patch.current)
    return true
  }, [streams, editable, kind, id, title, postInspect])

  const refresh = useCallback(
    async (manual = false) => {
      if (manual) setIsReloading(true)
      let isPatched = !manual && kind !== "video" && (await patchInPlace())
      if (!isPatched && !manual && isWriting.current) {
        const end = Date.now() + WRITING_PATIENCE_MS
        while (isWriting.current && Date.now() < end) await wait(WRITING_LOOK_MS)
        // Another change may have brought the newest page meanwhile.
        isPatched = await patchInPlace()
      }
      if (!isPatched && isServed) {
        noteShown()
        setReloads((count) => count + 1)
      }
      if (!isServed) setText((await readLibraryDoc(id)) ?? "")
      if (manual) setTimeout(() => setIsReloading(false), SPIN_MS)
    },
    [patchInPlace, noteShown, isServed, kind, id],
  )

  const preview = text === null ? null : previewHtml(kind, text, title)
  return {
    address,
    /** Stands in for the address without a host; null while it is not there. */
    page: preview !== null && editable && kind !== "docx" ? injectPreviewInspector(preview, accent) : preview,
    reloads,
    isReloading,
    refresh,
    onWriting: (on: boolean) => {
      isWriting.current = on
    },
    /** A document that was still loading has not heard of its newer text. */
    onFrameLoad: () => {
      isWriting.current = false
      if (patch.current) postInspect(patch.current)
    },
  }
}
