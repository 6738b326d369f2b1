import { syntaxHighlighting } from "@codemirror/language"
import { EditorState } from "@codemirror/state"
import { EditorView } from "@codemirror/view"
import { classHighlighter } from "@lezer/highlight"

const ownLook = EditorView.theme(
  {
    "&": { height: "100%", background: "transparent", color: "var(--ink-2)", fontSize: "14px" },
    "&.cm-focused": { outline: "none" },
    ".cm-scroller": { fontFamily: "var(--sans)", lineHeight: "24px", overflow: "auto" },
    ".cm-content": {
      boxSizing: "border-box",
      width: "100%",
      maxWidth: "860px",
      margin: "0 auto",
      padding: "18px 0",
      caretColor: "var(--accent-ink)",
    },
    ".cm-line": { padding: "0 28px" },
    ".cm-gutters": { display: "none" },
    ".cm-activeLine": { backgroundColor: "rgb(255 255 255 / 0.03)" },
    ".cm-cursor": { borderLeft: "2px solid var(--accent-ink)" },
    "&.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground, .cm-selectionBackground": {
      backgroundColor: "rgb(255 255 255 / 0.1)",
    },
    ".cm-selectionMatch": { backgroundColor: "var(--press)" },
    "&.cm-focused .cm-matchingBracket": { backgroundColor: "var(--press)" },
    // The names of the others stand there all the time.
    ".cm-ySelectionInfo": {
      top: "-14px",
      padding: "0 5px",
      borderRadius: "4px 4px 4px 0",
      color: "rgb(0 0 0 / 0.8)",
      font: "600 10px/14px var(--sans)",
      opacity: "1",
    },
    ".cm-ySelectionCaretDot": { display: "none" },
    ".cm-panels, .cm-tooltip": {
      border: "0",
      backgroundColor: "var(--float)",
      color: "var(--ink-2)",
      boxShadow: "0 0 0 1px var(--line-2)",
    },
    ".cm-searchMatch": { backgroundColor: "color-mix(in srgb, var(--accent-ink) 25%, transparent)" },
    ".cm-searchMatch-selected": { backgroundColor: "color-mix(in srgb, var(--accent-ink) 50%, transparent)" },
    ".cm-panel.cm-search": { padding: "8px 12px" },
    ".cm-panel.cm-search label": { fontSize: "12px" },
    ".cm-panel.cm-search [type=checkbox]": { verticalAlign: "-2px", accentColor: "var(--accent-ink)" },
    ".cm-panel.cm-search [name=close]": { top: "8px", right: "12px", fontSize: "18px" },
    ".cm-textfield, .cm-button": {
      height: "28px",
      padding: "0 8px",
      border: "0",
      borderRadius: "var(--r-2)",
      background: "var(--hover)",
      boxShadow: "inset 0 0 0 1px var(--line-2)",
      color: "var(--ink)",
      fontSize: "12px",
    },
    ".cm-textfield": { width: "200px", background: "var(--sink)" },
    ".cm-textfield:focus": { boxShadow: "var(--focus-field)" },
    ".cm-tooltip-autocomplete > ul > li[aria-selected]": { background: "var(--press)", color: "var(--ink)" },
  },
  { dark: true },
)

const searchWords = EditorState.phrases.of({
  next: "Next",
  previous: "Previous",
  all: "All",
  "match case": "Match case",
  regexp: "Pattern",
  "by word": "Whole words",
  replace: "Replace",
  "replace all": "Replace all",
})

/** How a shared text looks while it is edited. The colours of its Markdown are in coEditor.css. */
export const COLLAB_EDITOR_THEME = [ownLook, searchWords, syntaxHighlighting(classHighlighter)]
