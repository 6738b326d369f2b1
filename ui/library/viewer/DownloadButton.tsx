import { Download } from "lucide-react"
import { useRef, useState } from "react"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { readLibraryDoc } from "../../engine/libraryDocs.ts"
import { AnchoredPopover, IconButton, MenuItem, Spinner } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { downloadDocAs } from "./downloadDocAs.ts"

const titles: Readonly<Record<string, string>> = {
  markdown: "Download this document",
  html: "Download as .html",
}

/** For a page without a host, which cannot open the document elsewhere. */
export function DownloadButton({ doc }: { doc: LibraryEntry }) {
  const { id, title, kind } = doc
  const button = useRef<HTMLButtonElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  const [isBusy, setIsBusy] = useState(false)

  async function download(format: "source" | "docx"): Promise<void> {
    setIsOpen(false)
    setIsBusy(true)
    try {
      await downloadDocAs(title, kind, await readLibraryDoc(id), format)
    } catch {
      useAppStore.getState().pushToast({ kind: "warn", text: "That document could not be converted to Word." })
    }
    setIsBusy(false)
  }

  const stored = `A ${kind.toUpperCase()} is stored as a file and cannot be downloaded from the browser build`
  return (
    <>
      <IconButton
        ref={button}
        title={titles[kind] ?? stored}
        disabled={isBusy || !titles[kind]}
        onClick={() => (kind === "markdown" ? setIsOpen(true) : void download("source"))}
      >
        {isBusy ? <Spinner /> : <Download className="i" />}
      </IconButton>
      <AnchoredPopover anchorRef={button} open={isOpen} onClose={() => setIsOpen(false)} align="right" role="menu">
        <MenuItem onClick={() => void download("source")}>Markdown (.md)</MenuItem>
        <MenuItem onClick={() => void download("docx")}>Word (.docx)</MenuItem>
      </AnchoredPopover>
    </>
  )
}
