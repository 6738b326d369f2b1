import type { PdfEditing } from "./pdfEditing.ts"

/** One entry of a call. `find` is wording; in it neither white space nor letter case matter. */
export interface PdfEditOp {
  readonly op?: string | undefined
  readonly find?: string | undefined
  readonly with?: string | undefined
  readonly replace?: string | undefined
  readonly text?: string | undefined
  readonly note?: string | undefined
  readonly page?: number | undefined
  readonly pages?: string | undefined
  /** A place on the page, or the position of inserted pages. */
  readonly at?: unknown
  readonly all?: boolean | undefined
  readonly nth?: number | undefined
  readonly color?: string | undefined
  readonly background?: string | undefined
  readonly opacity?: number | undefined
  readonly size?: number | undefined
  readonly max_width?: number | undefined
  readonly degrees?: number | undefined
  readonly order?: readonly number[] | undefined
  readonly from?: string | undefined
  readonly field?: string | undefined
  readonly value?: unknown
  readonly remove_original?: boolean | undefined
}

/** Whether an operation means its wording wherever it stands, not only in some places. */
export const isForWholeFile = ({ nth, pages }: PdfEditOp): boolean => nth === undefined && !pages

/** Changes the document and answers what it has done. A `Refusal` ends the whole call. */
export type Operation = (editing: PdfEditing, edit: PdfEditOp, label: string) => string | Promise<string>

export const listed = (items: Iterable<number | string>): string => [...items].join(", ")
