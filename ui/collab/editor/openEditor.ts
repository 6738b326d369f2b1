import { markdown } from "@codemirror/lang-markdown"
import { EditorState, Prec } from "@codemirror/state"
import { EditorView, keymap, runScopeHandlers } from "@codemirror/view"
import { basicSetup } from "codemirror"
import { yCollab, yUndoManagerKeymap } from "y-codemirror.next"
import { UndoManager } from "yjs"
import { recordOf } from "../../../common/json.ts"
import { type Contributor, contributorsOf } from "../session/authorship.ts"
import type { CoEditSession } from "../session/coEditSession.ts"
import { type CollabPeer, placeOf } from "../session/presence.ts"
import {
  addLiveEditsEffect,
  authorHighlightExtension,
  LIVE_EDIT_FLASH_MS,
  pruneLiveEditsEffect,
  setAuthorshipEffect,
} from "./authorMarks.ts"
import { COLLAB_EDITOR_THEME } from "./editorLook.ts"
import { lineDirection } from "./lineDirection.ts"

const AUTHORSHIP_DELAY_MS = 160
const FLASH_PRUNE_MS = LIVE_EDIT_FLASH_MS + 300

interface EditorOptions {
  readonly canEdit: boolean
  /** The user is in the text already. */
  readonly hasFocus: boolean
  /** Hears who has written how much, while the authors are shown. */
  readonly onContributors: (contributors: readonly Contributor[]) => void
}

export interface OpenEditor {
  showAuthors(on: boolean): void
  /** Goes to where somebody else is writing. Nothing happens when that place is not known. */
  jumpToPeerCursor(peer: CollabPeer): void
  /** Closes suggestions or a search within the editor. Answers whether there was something to close. */
  closePanel(): boolean
  /** Leaves the session open. */
  close(): void
}

/**
 * An editor on the text of a session. What the session reports goes on to whom it went before, too.
 */
export function openEditor(
  parent: HTMLElement,
  session: CoEditSession,
  { canEdit, hasFocus, onContributors }: EditorOptions,
): OpenEditor {
  const timers = new Set<ReturnType<typeof setTimeout>>()
  let showsAuthors = false
  let authorshipTimer: ReturnType<typeof setTimeout> | undefined

  const drawAuthors = () => {
    const ranges = showsAuthors ? session.attribution() : []
    view.dispatch({ effects: setAuthorshipEffect.of({ ranges, enabled: showsAuthors }) })
    onContributors(contributorsOf(ranges))
  }
  const followText = () => {
    clearTimeout(authorshipTimer)
    if (showsAuthors) authorshipTimer = setTimeout(drawAuthors, AUTHORSHIP_DELAY_MS)
  }

  const undoManager = new UndoManager(session.ytext)
  const view = new EditorView({
    parent,
    doc: session.ytext.toString(),
    extensions: [
      keymap.of(yUndoManagerKeymap),
      undoFromMenu(undoManager),
      typeOverSelection,
      basicSetup,
      markdown(),
      EditorView.lineWrapping,
      lineDirection,
      COLLAB_EDITOR_THEME,
      authorHighlightExtension(),
      EditorView.editable.of(canEdit),
      EditorView.contentAttributes.of({ tabindex: "0" }),
      EditorState.readOnly.of(!canEdit),
      EditorView.updateListener.of(({ docChanged }) => docChanged && followText()),
      yCollab(session.ytext, session.awareness, { undoManager }),
    ],
  })
  if (canEdit || hasFocus) view.focus()

  const { onLiveEdits, onAuthorsChanged } = session
  session.onAuthorsChanged = () => {
    onAuthorsChanged()
    followText()
  }
  session.onLiveEdits = (edits) => {
    onLiveEdits(edits)
    // The editor takes the same change only after this call.
    queueMicrotask(() => view.dispatch({ effects: addLiveEditsEffect.of(edits) }))
    const timer = setTimeout(() => {
      timers.delete(timer)
      view.dispatch({ effects: pruneLiveEditsEffect.of(Date.now() - LIVE_EDIT_FLASH_MS) })
    }, FLASH_PRUNE_MS)
    timers.add(timer)
  }

  return {
    showAuthors(on) {
      showsAuthors = on
      drawAuthors()
    },
    jumpToPeerCursor({ yClientId }) {
      const cursor = recordOf(session.awareness.getStates().get(yClientId)).cursor
      const place = placeOf(session.ytext, recordOf(cursor).head)
      if (place === null) return
      const anchor = Math.min(place, view.state.doc.length)
      view.dispatch({ selection: { anchor }, effects: EditorView.scrollIntoView(anchor, { y: "center" }) })
      view.focus()
    },
    closePanel() {
      if (view.dom.querySelector(".cm-tooltip-autocomplete")) {
        return runScopeHandlers(view, new KeyboardEvent("keydown", { key: "Escape" }), "editor")
      }
      const closeSearch = view.dom.querySelector<HTMLButtonElement>(".cm-search [name=close]")
      closeSearch?.click()
      return closeSearch !== null
    },
    close() {
      session.onLiveEdits = onLiveEdits
      session.onAuthorsChanged = onAuthorsChanged
      clearTimeout(authorshipTimer)
      for (const timer of timers) clearTimeout(timer)
      view.destroy()
      session.awareness.setLocalStateField("cursor", null)
      undoManager.destroy()
    },
  }
}

/**
 * Left to the browser, typing over a selection that holds somebody's caret takes that caret apart, and the name on it
 * becomes text of the document.
 */
const typeOverSelection = EditorView.domEventHandlers({
  beforeinput({ inputType, data }, view) {
    const { state } = view
    const { from, to, empty } = state.selection.main
    if (inputType !== "insertText" || !data || empty || state.readOnly) return false
    const typed = () => state.update(state.replaceSelection(data), { userEvent: "input.type", scrollIntoView: true })
    // A bracket or a quote goes around the selection.
    const isTaken = state.facet(EditorView.inputHandler).some((handle) => handle(view, from, to, data, typed))
    if (!isTaken) view.dispatch(typed())
    return true
  },
})

/** The editor's own history would also take back what others wrote. */
const undoFromMenu = (undoManager: UndoManager) =>
  Prec.highest(
    EditorView.domEventHandlers({
      beforeinput(event) {
        if (event.inputType !== "historyUndo" && event.inputType !== "historyRedo") return false
        event.preventDefault()
        if (event.inputType === "historyUndo") undoManager.undo()
        else undoManager.redo()
        return true
      },
    }),
  )
