import { StateEffect, StateField } from "@codemirror/state"
import { Decoration, type DecorationSet, EditorView, WidgetType } from "@codemirror/view"
import { hexToRgba } from "../../../common/hexToRgba.ts"
import type { AuthorRange } from "../session/authorship.ts"
import type { LiveEdit } from "../session/liveEdits.ts"

// Two layers over the shared text: who wrote what, and what others have just changed. Their look is in coEditor.css.

const DEFAULT_AUTHOR_COLOR = "#94a3b8"
/** How long an edit of somebody else is seen to fade. */
export const LIVE_EDIT_FLASH_MS = 1_800

export const setAuthorshipEffect = StateEffect.define<{
  readonly ranges: readonly AuthorRange[]
  readonly enabled: boolean
}>()
export const addLiveEditsEffect = StateEffect.define<readonly LiveEdit[]>()
/** Removes what others changed up to this time. */
export const pruneLiveEditsEffect = StateEffect.define<number>()

const authorshipField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(marks, { changes, effects, newDoc }) {
    const shown = effects.find((effect) => effect.is(setAuthorshipEffect))?.value
    if (!shown) return marks.map(changes)
    return shown.enabled ? buildAuthorshipMarks(shown.ranges, newDoc.length) : Decoration.none
  },
  provide: (field) => EditorView.decorations.from(field),
})

function buildAuthorshipMarks(ranges: readonly AuthorRange[], length: number): DecorationSet {
  const marks = ranges.flatMap(({ from, to, author }) => {
    const end = Math.min(to, length)
    if (from >= end) return []
    const color = author?.color ?? DEFAULT_AUTHOR_COLOR
    const style = `--pmr-a: ${hexToRgba(color, 0.13)}; --pmr-a-line: ${hexToRgba(color, 0.55)}`
    const title = author ? `${author.name} wrote this` : "Written before edit tracking"
    return [Decoration.mark({ class: "cm-pmr-author", attributes: { style, title } }).range(from, end)]
  })
  return Decoration.set(marks)
}

const liveEditField = StateField.define<DecorationSet>({
  create: () => Decoration.none,
  update(before, { changes, effects, newDoc }) {
    let flashes = before.map(changes)
    for (const effect of effects) {
      if (effect.is(addLiveEditsEffect)) flashes = withFlashes(flashes, effect.value, newDoc.length)
      if (effect.is(pruneLiveEditsEffect)) {
        const { value: until } = effect
        flashes = flashes.update({ filter: (_from, _to, { spec }) => spec.at > until })
      }
    }
    return flashes
  },
  provide: (field) => EditorView.decorations.from(field),
})

/** A new edit takes the place of the flashes that it touches. */
function withFlashes(flashes: DecorationSet, edits: readonly LiveEdit[], length: number): DecorationSet {
  const added = edits.flatMap((edit) => flashOf(edit, length) ?? [])
  return flashes.update({
    filter: (from, to) => !added.some((flash) => from <= flash.to && flash.from <= to),
    add: added,
    sort: true,
  })
}

function flashOf({ kind, from, to, author, at }: LiveEdit, length: number) {
  const color = author?.color ?? DEFAULT_AUTHOR_COLOR
  const start = Math.min(from, length)
  if (kind === "delete") {
    return Decoration.widget({ widget: new DeletionTickWidget(color), side: 1, at }).range(start)
  }
  const end = Math.min(to, length)
  if (start >= end) return null
  const attributes = {
    style: `--pmr-f: ${hexToRgba(color, 0.3)}`,
    title: `${author?.name ?? "Someone"} just edited this`,
  }
  return Decoration.mark({ class: "cm-pmr-flash", attributes, at }).range(start, end)
}

class DeletionTickWidget extends WidgetType {
  readonly #color: string

  constructor(color: string) {
    super()
    this.#color = color
  }

  toDOM(): HTMLElement {
    const tick = document.createElement("span")
    tick.className = "cm-pmr-delete-tick"
    tick.style.setProperty("--pmr-d", this.#color)
    return tick
  }
}

export const authorHighlightExtension = () => [authorshipField, liveEditField]
