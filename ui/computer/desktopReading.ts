import { type JsonRecord, listOf, recordOf, textOf } from "../../common/json.ts"

/** What the model reads of a capture beside the picture. */
export function desktopScreenshotSummary(capture: JsonRecord) {
  const foreground = recordOf(capture.foreground)
  const { webTree } = capture
  return {
    area: capture.area,
    image: [capture.width, capture.height],
    scale: capture.scale,
    foreground: capture.foreground ? { title: foreground.title, app: foreground.process } : null,
    marked_window: textOf(recordOf(capture.markedWindow).title) || null,
    marks: compactUiElements(capture.marks),
    ...(webTree && webTree !== "n/a" ? { page_tree: webTree } : {}),
  }
}

const clickPatterns = ["invoke", "toggle", "selectionitem", "expandcollapse"]

/** The controls of a window, with nothing in them that says nothing. */
export function compactUiElements(controls: unknown): readonly JsonRecord[] {
  return listOf(controls)
    .map(recordOf)
    .map(({ n, type, name, id, value, checked, enabled, x, y, patterns }) => {
      const known = listOf(patterns)
      const background = [
        ...(clickPatterns.some((pattern) => known.includes(pattern)) ? ["click"] : []),
        ...(known.includes("value") ? ["type"] : []),
      ]
      return {
        n,
        type,
        name,
        ...(id ? { id } : {}),
        ...(value === undefined || value === null ? {} : { value }),
        ...(checked === undefined || checked === null ? {} : { checked }),
        ...(enabled === false ? { disabled: true } : {}),
        at: [x, y],
        ...(background.length > 0 ? { background } : {}),
      }
    })
}
