import { Component, type ReactNode, type RefObject } from "react"
import { isEditable } from "../../kit/softKeyboard.ts"

interface KeptSelectionProps {
  within: RefObject<HTMLElement | null>
  children: ReactNode
}

/** For the two ends of the selection, how many characters stand before them; null for an end that lies elsewhere. */
type Ends = readonly [anchor: number | null, focus: number | null]

/**
 * A text that grows is drawn with other elements again and again, and a selection goes with its elements. This puts it
 * back on the same characters. A class, since only that is asked just before the page changes.
 */
export class KeptSelection extends Component<KeptSelectionProps> {
  override getSnapshotBeforeUpdate(): Ends | null {
    const view = this.props.within.current
    // Asking for the selection lays the page out, which whoever is writing the next message need not wait for.
    if (!view || isEditable(document.activeElement)) return null
    const ends = selectedEnds(view)
    return ends.some((end) => end !== null) ? ends : null
  }

  override componentDidUpdate(_props: KeptSelectionProps, _state: unknown, before: Ends | null): void {
    const view = this.props.within.current
    const selection = before && document.getSelection()
    if (!view || !before || !selection?.anchorNode || !selection.focusNode) return
    if (selectedEnds(view).every((end, index) => end === before[index])) return
    const [anchor, focus] = before
    selection.setBaseAndExtent(
      ...(anchor === null ? ([selection.anchorNode, selection.anchorOffset] as const) : placeAt(view, anchor)),
      ...(focus === null ? ([selection.focusNode, selection.focusOffset] as const) : placeAt(view, focus)),
    )
  }

  override render(): ReactNode {
    return this.props.children
  }
}

function selectedEnds(view: HTMLElement): Ends {
  const { anchorNode = null, anchorOffset = 0, focusNode = null, focusOffset = 0 } = document.getSelection() ?? {}
  return [charactersBefore(view, anchorNode, anchorOffset), charactersBefore(view, focusNode, focusOffset)]
}

function charactersBefore(view: HTMLElement, node: Node | null, offset: number): number | null {
  if (!node || !view.contains(node)) return null
  const range = document.createRange()
  range.setStart(view, 0)
  range.setEnd(node, offset)
  return range.toString().length
}

function placeAt(view: HTMLElement, characters: number): readonly [node: Node, offset: number] {
  const texts = document.createTreeWalker(view, NodeFilter.SHOW_TEXT)
  let left = characters
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    const length = text.nodeValue?.length ?? 0
    if (left <= length) return [text, left]
    left -= length
  }
  return [view, view.childNodes.length]
}
