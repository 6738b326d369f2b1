import type { LibrarySaveMeta } from "../../common/records/library.ts"
import { getBridge } from "../bridge.ts"
import { sampleLibrary } from "../state/demo/sampleLibrary.ts"

/** Answers the id of the saved document, which is a new one when the given id is not in the Library. */
export async function saveLibraryDocument(meta: LibrarySaveMeta, text: string): Promise<string> {
  const { id, title, kind, description } = meta
  const saved = await getBridge()?.library?.save?.({ id, title, kind, description }, text)
  const savedId = saved?.id ?? (await sampleLibrary())?.saveDemoLibraryDoc(meta, text)
  if (!savedId) throw new Error("The document could not be saved to the Library.")
  return savedId
}
