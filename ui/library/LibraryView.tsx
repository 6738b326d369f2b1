import "./library.css"
import "./viewer/viewer.css"
import { AnimatePresence } from "framer-motion"
import { FileUp, LibraryBig, RotateCw } from "lucide-react"
import { Activity, useCallback, useEffect, useRef, useState } from "react"
import type { CollabDocument } from "../../common/records/cloudDocuments.ts"
import {
  Button,
  cx,
  SearchField,
  SegmentedControl,
  Spinner,
  useBusy,
  useWasEver,
  wholeTextWhenCut,
} from "../kit/index.ts"
import { views } from "../shell/views.ts"
import { useAppStore } from "../state/store.ts"
import { CloudDocsTab } from "./cloud/CloudDocsTab.tsx"
import { useUpload } from "./cloud/useUpload.ts"
import { LocalDocument } from "./LocalDocument.tsx"
import { LocalDocuments } from "./LocalDocuments.tsx"

type Tab = "local" | "cloud"

/** All documents: those on this computer, and those that the account's server keeps. */
export function LibraryView() {
  const [tab, setTab] = useState<Tab>("local")
  const [search, setSearch] = useState("")
  const body = useRef<HTMLDivElement>(null)
  const find = useCallback((text: string) => {
    setSearch(text)
    body.current?.scrollTo({ top: 0 })
  }, [])
  const [openId, setOpenId] = useState<string | null>(null)
  const [openCloudId, setOpenCloudId] = useState<string | null>(null)
  const [shared, setShared] = useState<Pick<CollabDocument, "id" | "title" | "doc_kind"> | null>(null)
  const open = useAppStore((state) => state.library.find(({ id }) => id === openId))
  const count = useAppStore((state) => state.library.length)
  const { loadLibrary, loadCloudDocs, importLibraryDocs } = useAppStore.getState()
  // The agent edits a document by its file, which the list knows nothing of.
  const [pictureRound, setPictureRound] = useState(0)
  const [isReloading, reload] = useBusy(() => loadLibrary().then(() => setPictureRound((round) => round + 1)))
  const [isImporting, importDocuments] = useBusy(importLibraryDocs)
  const hasImported = useWasEver(isImporting)
  const showCloud = useCallback(() => setTab("cloud"), [])
  const [uploadingId, upload] = useUpload({ onShare: setShared, onUploaded: showCloud })
  const { ShareDocDialog } = views

  useEffect(() => void loadCloudDocs(), [loadCloudDocs])
  usePendingDocument((docId, isLocal) => {
    setTab(isLocal ? "local" : "cloud")
    setOpenId(isLocal ? docId : null)
    if (!isLocal) setOpenCloudId(docId)
  })

  return (
    <main className={cx("sheet library", { blank: tab === "local" && count === 0 })}>
      <header className="view-head">
        <LibraryBig className="i" />
        <div>
          <h1>Library</h1>
          <p className="cut" role={hasImported ? "status" : undefined} onMouseEnter={wholeTextWhenCut}>
            {tab === "local"
              ? `${count} on this device · documents persist across sessions`
              : "Cloud copies you can share with named teammates, and what they’ve shared with you"}
          </p>
        </div>
        <SegmentedControl
          label="Where the documents are kept"
          value={tab}
          onChange={setTab}
          options={[
            { value: "local", label: "Local" },
            { value: "cloud", label: "Cloud" },
          ]}
        />
        <div className="library-tools">
          <SearchField placeholder="Search documents…" value={search} onChange={find} />
          {tab === "local" && (
            <>
              <Button
                variant="ghost"
                title="Reload the Library from disk - checks for documents added since you opened this tab"
                disabled={isReloading}
                onClick={reload}
              >
                <RotateCw className={cx("i i14", { turning: isReloading })} /> <span>Reload</span>
              </Button>
              <Button
                title="Import documents (PDF, Word, Markdown, HTML) - copies are stored, your originals are untouched"
                disabled={isImporting}
                onClick={importDocuments}
              >
                {isImporting ? <Spinner /> : <FileUp className="i i14" />} <span>Import</span>
              </Button>
            </>
          )}
        </div>
      </header>
      {/* Under an open document no card is drawn or at work; afterwards each asks for its picture again. */}
      <Activity mode={open && tab === "local" ? "hidden" : "visible"}>
        <div key={tab} ref={body} className="library-body">
          {tab === "local" ? (
            <LocalDocuments
              search={search}
              onSearch={find}
              onOpen={setOpenId}
              onImport={importDocuments}
              onUpload={upload}
              uploadingId={uploadingId}
              pictureRound={pictureRound}
            />
          ) : (
            <CloudDocsTab search={search} openId={openCloudId} onOpened={() => setOpenCloudId(null)} />
          )}
        </div>
      </Activity>
      <AnimatePresence>
        {open && <LocalDocument key={open.id} doc={open} onClose={() => setOpenId(null)} />}
      </AnimatePresence>
      {shared && (
        <ShareDocDialog
          docId={shared.id}
          title={shared.title}
          docKind={shared.doc_kind}
          onClose={() => setShared(null)}
        />
      )}
    </main>
  )
}

/** A document that another part of the application wants to see here; it may be one of the cloud. */
function usePendingDocument(onPending: (docId: string, isLocal: boolean) => void): void {
  const pending = useAppStore((state) => state.ui.pendingLibraryDocId)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each wish is carried out once
  useEffect(() => {
    if (!pending) return
    const { library, ui } = useAppStore.getState()
    onPending(
      pending,
      library.some(({ id }) => id === pending),
    )
    useAppStore.setState({ ui: { ...ui, pendingLibraryDocId: null } })
  }, [pending])
}
