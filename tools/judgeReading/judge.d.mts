import type { KnownDocument } from "./documents.mjs"

export function judge(
  document: KnownDocument,
  text: string,
  isScan?: boolean,
): { readonly expected: string; readonly isRight: boolean; readonly read: string }[]
