import type { NamedThings } from "../../common/findNamed.ts"
import { localMinute } from "../../common/localIsoTime.ts"
import type { LibraryEntry } from "../../common/records/library.ts"

export const namedLibraryDocs = (library: readonly LibraryEntry[]): NamedThings<LibraryEntry> => ({
  kind: "document",
  items: library,
  nameOf: ({ title }) => title,
  apart: ({ kind, createdAt, updatedAt }) =>
    `${kind}, made ${localMinute(createdAt)}${updatedAt ? `, changed ${localMinute(updatedAt)}` : ""}`,
})
