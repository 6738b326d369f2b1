import { RangeSetBuilder } from "@codemirror/state"
import { Decoration, type DecorationSet, EditorView, ViewPlugin, type ViewUpdate } from "@codemirror/view"

const itsOwnWay = Decoration.line({ attributes: { dir: "auto" } })

function linesOf({ state, visibleRanges }: EditorView): DecorationSet {
  const lines = new RangeSetBuilder<Decoration>()
  for (const { from, to } of visibleRanges) {
    for (let at = from; at <= to; at = state.doc.lineAt(at).to + 1) {
      const start = state.doc.lineAt(at).from
      lines.add(start, start, itsOwnWay)
    }
  }
  return lines.finish()
}

/** Each line runs as its first word does, as in every other text box, and the caret's keys follow it. */
export const lineDirection = [
  EditorView.perLineTextDirection.of(true),
  ViewPlugin.define(
    (view) => ({
      lines: linesOf(view),
      update({ docChanged, viewportChanged, view: now }: ViewUpdate) {
        if (docChanged || viewportChanged) this.lines = linesOf(now)
      },
    }),
    { decorations: ({ lines }) => lines },
  ),
]
