/** What the viewer tells the inspector inside a document; every message also carries `pmr: "inspect"`. */
export type InspectCommand =
  /** On: sections are picked. Off: the document takes the pointer as any page does. */
  | { readonly type: "mode"; readonly on: boolean }
  /** The viewer has closed its question about the picked section. */
  | { readonly type: "resume" }
  /** New content, as a whole HTML document. */
  | { readonly type: "patch"; readonly html: string }
  | { readonly type: "marks"; readonly items: readonly InspectMark[] }

/** Shows what another person does in the document. */
export interface InspectMark {
  /** A section that was picked or text that was selected; where a pointer rests; a recent edit. */
  readonly kind: "peer" | "hover" | "edit"
  readonly name?: string
  readonly color?: string
  /** A selector, as the inspector reports it. */
  readonly path?: string
  /** Lines of a Markdown source, from 0; the second one is not included. Used where no path is found. */
  readonly line0?: number
  readonly line1?: number
  /** The mark fades out over this time. */
  readonly ttl?: number
  /** How much of `ttl` has passed already. */
  readonly age?: number
}
