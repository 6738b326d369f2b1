import { isRecord, parseJson, textOf } from "../../../common/json.ts"
import { cloudCopies } from "../../state/cloud/cloudMirrors.ts"
import { useAppStore } from "../../state/store.ts"

const OLD_COPY =
  "The document's copy in the cloud, which others open, still shows what was there before. Say so, and offer to bring it up to date with upload_library_doc."

/** A save changes the document of this computer alone, which nobody who looks at it here would notice. */
export function withCloudCopyNote(tool: string, result: string): string {
  const saved = tool === "save_document" || tool === "save_dashboard" ? parseJson(result) : null
  const { cloudDocs, ui } = useAppStore.getState()
  if (!isRecord(saved) || !cloudCopies(cloudDocs, ui.cloudMirrors).has(textOf(saved.id))) return result
  return JSON.stringify({ ...saved, cloud_copy: OLD_COPY })
}
