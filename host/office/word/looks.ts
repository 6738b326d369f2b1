import { type IStylesOptions, LineRuleType } from "docx"

// Sizes in half-points, spacing in twentieths of a point.
const INK = "1F2937"
const heading = (size: number, before: number, after: number) => ({
  run: { size, bold: true, color: INK },
  paragraph: { spacing: { before, after }, keepNext: true },
})

/** How a new document looks. "Normal" carries nothing, so that whoever restyles it changes all others with it. */
export const looks: IStylesOptions = {
  default: {
    document: {
      run: { font: "Calibri", size: 22 },
      paragraph: { spacing: { line: 276, lineRule: LineRuleType.AUTO } },
    },
    title: { run: { size: 52, bold: true, color: INK }, paragraph: { spacing: { after: 240 } } },
    heading1: heading(34, 360, 120),
    heading2: heading(28, 300, 100),
    heading3: heading(24, 240, 80),
    heading4: heading(22, 200, 60),
    heading5: heading(22, 200, 60),
    heading6: heading(20, 200, 60),
  },
  paragraphStyles: [{ id: "Normal", name: "Normal", quickFormat: true }],
}

/** Beside those of the styles. */
export const colors = { codeLine: "F6F6F6", code: "F2F2F2", tableHeader: "EFEFEF", link: "0563C1" }
