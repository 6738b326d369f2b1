import { type IRunOptions, TextRun } from "docx"
import { stretchesOf } from "../textDirection.ts"

/** A text for a Word file. Word goes by what a run says of its direction, not by its letters, so none holds both. */
export const textRuns = (text: string, { rightToLeft = false, ...style }: IRunOptions): TextRun[] =>
  stretchesOf(text, rightToLeft).map(
    (stretch) => new TextRun({ ...style, text: stretch.text, ...(stretch.rightToLeft && { rightToLeft: true }) }),
  )
