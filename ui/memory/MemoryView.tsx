import { useAskedModel } from "./personalModel/useAskedModel.ts"
import "./memory.css"
import { AnimatePresence, m } from "framer-motion"
import { useCallback, useEffect, useState } from "react"
import { flushSync } from "react-dom"
import { previewHtml } from "../../common/documents/previewPages.ts"
import type { MemoryNoteInput } from "../../common/records/memory.ts"
import { getBridge, hasAppBridge } from "../bridge.ts"
import { PANEL_EASE, useBusy, useConfirmation, useDiscardGuard } from "../kit/index.ts"
import { quietly } from "../state/quietly.ts"
import { useAppStore } from "../state/store.ts"
import { BrainView } from "./brain/BrainView.tsx"
import { brainKey } from "./brain/brainForm.ts"
import { MemoryGraph } from "./graph/MemoryGraph.tsx"
import { KindLegend } from "./KindLegend.tsx"
import { MemoryHead, type MemoryMode } from "./MemoryHead.tsx"
import { NoNotes } from "./NoNotes.tsx"
import { NoteDrawer } from "./note/NoteDrawer.tsx"
import { noteKey, noteOfKey, PLACEHOLDERS } from "./note/noteForm.ts"
import { editWhenRead } from "./note/useNote.ts"
import { ModelNodeCard } from "./personalModel/ModelNodeCard.tsx"
import { freeNoteName, scopeLabel } from "./shownNotes.ts"
import { useShownNotes } from "./useShownNotes.ts"

const NOTE_DRAWER_WIDTH = 420

/** The notes of one vault as a graph with the opened one beside it, or the Company Brain. */
export function MemoryView() {
  const vaults = useAppStore((state) => state.memoryVaults)
  const projects = useAppStore((state) => state.projects)
  const reduceMotion = useAppStore((state) => state.settings.reduceMotion)
  const [left] = useState(whereWritingStopped)
  const [mode, setMode] = useState<MemoryMode>(left.mode)
  const [searchText, setSearchText] = useState("")
  const [scope, setScope] = useState("all")
  const [chosenVault, setChosenVault] = useState(left.vaultId)
  const [hiddenKinds, setHiddenKinds] = useState<ReadonlySet<string>>(new Set())
  const [{ selected, drawer }, setOpened] = useState({ selected: left.note, drawer: 0 })
  const setSelected = useCallback(
    (name: string | null) =>
      setOpened((opened) => (opened.selected === name ? opened : { selected: name, drawer: opened.drawer + 1 })),
    [],
  )
  const [question, ask] = useConfirmation()
  // The notes arrive together with the configuration.
  const isLoading = useAppStore((state) => state.memoryConfig === null) && getBridge()?.memory !== undefined

  const vault = vaults.find(({ id }) => id === chosenVault) ?? vaults[0]
  const vaultId = vault?.id
  // Another vault may have a note of the same name. What was typed waits until the folder is back.
  if (vaultId && vaultId !== chosenVault) {
    setChosenVault(vaultId)
    if (chosenVault) setSelected(null)
  }
  const shown = useShownNotes({ vaultId, scope, hiddenKinds })
  const { notes, modelNodes } = shown

  // A note that was deleted or renamed elsewhere takes its drawer along, but not what is being written there.
  const selectedModel = modelNodes.find(({ node }) => node.name === selected)
  const formKey = noteKey(selected ?? "", vaultId)
  const isEdited = useAppStore(({ unsaved }) => formKey in unsaved)
  const isListed = selectedModel || notes.some(({ name }) => name === selected)
  const isGone = selected !== null && !isListed && !isEdited && !isLoading
  useEffect(() => {
    if (!isGone) return
    // The drawer is about to say so if it has renamed the note itself.
    const timer = setTimeout(() => setSelected(null))
    return () => clearTimeout(timer)
  }, [isGone, setSelected])
  useAskedModel(modelNodes, setSelected)

  const guarded = useDiscardGuard(
    formKey,
    ask,
    "The note you're editing has unsaved changes. They'll be lost if you switch notes now.",
  )
  const select = useCallback(
    (name: string | null) => {
      if (name !== selected) guarded(() => setSelected(name))
    },
    [selected, guarded, setSelected],
  )

  const { saveMemoryNote, readMemoryNote, deleteMemoryNote, moveUnsaved, pushToast } = useAppStore.getState()
  const save = (input: MemoryNoteInput) => saveMemoryNote({ ...(vaultId && { vaultId }), ...input })
  /** The note stays in its drawer, where somebody may be writing. */
  const followName = (name: string) =>
    flushSync(() => {
      moveUnsaved(formKey, noteKey(name, vaultId))
      setOpened((opened) => (opened.selected === selected ? { ...opened, selected: name } : opened))
    })
  const createUntitledNote = async (taken: readonly string[] = []) => {
    const name = freeNoteName([...notes, ...taken.map((other) => ({ name: other }))])
    const isOfProject = scope !== "all" && scope !== "global"
    const saved = await save({
      name,
      content: PLACEHOLDERS.untitled,
      type: "fact",
      mustBeNew: true,
      scope: isOfProject ? scope : "global",
      ...(isOfProject && { scopeName: scopeLabel(scope, projects, notes) }),
    })
    if (saved.ok) {
      editWhenRead(saved.name || name)
      setSelected(saved.name || name)
    }
    // The list does not show yet what another program has just written.
    else if (saved.error.includes("already exists") && taken.length < 20) await createUntitledNote([...taken, name])
    else pushToast({ kind: "warn", text: saved.error })
  }
  const [, createNote] = useBusy(() => createUntitledNote())

  const isEmpty = notes.length === 0 && modelNodes.length === 0 && (isLoading || selected === null)
  return (
    <main className={isEmpty && mode === "graph" ? "sheet blank memory" : "sheet memory"}>
      <MemoryHead
        mode={mode}
        onMode={setMode}
        vaults={vaults}
        vault={vault}
        onVault={(id) => {
          if (id === vaultId) return
          guarded(() => {
            setChosenVault(id)
            setSelected(null)
          })
        }}
        notes={notes}
        scope={scope}
        onScope={setScope}
        noteCount={shown.noteCount}
        linkCount={shown.linkCount}
        searchText={searchText}
        onSearch={setSearchText}
        onNew={() => guarded(createNote)}
      />
      {mode === "brain" && <BrainView />}
      {mode === "graph" && isEmpty && <NoNotes vault={vault} isLoading={isLoading} onCreate={createNote} />}
      {mode === "graph" && !isEmpty && (
        <div className="memory-body">
          <div className="memory-graph">
            <MemoryGraph
              notes={shown.graphNotes}
              edges={shown.graphEdges}
              selected={selected}
              onSelect={select}
              searchText={searchText}
              reduceMotion={reduceMotion}
            />
            <KindLegend
              counts={shown.kindCounts}
              hidden={hiddenKinds}
              onToggle={(kind) => setHiddenKinds(toggled(hiddenKinds, kind))}
            />
          </div>
          <AnimatePresence initial={false}>
            {selected !== null && (
              <m.aside
                key="drawer"
                aria-label="Note"
                initial={{ width: reduceMotion ? NOTE_DRAWER_WIDTH : 0, opacity: 0 }}
                animate={{ width: NOTE_DRAWER_WIDTH, opacity: 1 }}
                exit={{ width: reduceMotion ? NOTE_DRAWER_WIDTH : 0, opacity: 0 }}
                transition={{ duration: 0.28, ease: PANEL_EASE }}
              >
                {selectedModel ? (
                  <ModelNodeCard node={selectedModel} onClose={() => setSelected(null)} />
                ) : (
                  <NoteDrawer
                    key={`${vaultId} ${drawer}`}
                    name={selected}
                    vaultId={vaultId}
                    notes={notes}
                    projects={projects}
                    onClose={() => setSelected(null)}
                    onNavigate={setSelected}
                    onRenamed={followName}
                    onRead={(name) => readMemoryNote(name, vaultId)}
                    onSave={save}
                    onDelete={(name) => deleteMemoryNote(name, vaultId)}
                    onOpenChat={openChat}
                    readArtifactHtml={hasAppBridge() ? readDocument : undefined}
                  />
                )}
              </m.aside>
            )}
          </AnimatePresence>
        </div>
      )}
      {question}
    </main>
  )
}

/** Whoever comes back finds the note or the entry open that they were writing. */
function whereWritingStopped(): { readonly mode: MemoryMode; readonly vaultId: string; readonly note: string | null } {
  const state = useAppStore.getState()
  const isOfBrain = (key: string) => key.startsWith(brainKey(state, ""))
  const isGone = (vaultId: string) =>
    vaultId !== "" && state.memoryVaults.length > 0 && !state.memoryVaults.some(({ id }) => id === vaultId)
  const isOpen = (key: string) => {
    const note = noteOfKey(key)
    return note ? !isGone(note.vaultId) : isOfBrain(key)
  }
  const key = Object.keys(state.unsaved).findLast(isOpen) ?? ""
  const { vaultId = "", name = null } = noteOfKey(key) ?? {}
  return { mode: isOfBrain(key) ? "brain" : "graph", vaultId, note: name }
}

function toggled(set: ReadonlySet<string>, item: string): ReadonlySet<string> {
  const next = new Set(set)
  if (!next.delete(item)) next.add(item)
  return next
}

function openChat(chatId: string): void {
  const { chats, selectChat, setNav } = useAppStore.getState()
  if (!chats[chatId]) return
  selectChat(chatId)
  setNav("sessions")
}

async function readDocument(id: string): Promise<string | null> {
  const content = await quietly(getBridge()?.library?.read?.(id))
  const document = useAppStore.getState().library.find((entry) => entry.id === id)
  return previewHtml(document?.kind ?? "html", content, document?.title)
}
