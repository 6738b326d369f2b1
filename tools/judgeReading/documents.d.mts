/** A document whose text is known. */
export interface KnownDocument {
  readonly name: string
}
export function documentsOf(kind: string): KnownDocument[]
