import { bytesToBase64 } from "../../../common/base64.ts"
import { countOf } from "../../../common/countOf.ts"
import { messageOf } from "../../../common/failure.ts"
import { useAppStore } from "../../state/store.ts"
import { askPersonalModel, type PersonalModelTarget, warn } from "./askPersonalModel.ts"

export const TEACHING_FILES = ".txt,.md,.markdown,.pdf,.docx,.doc,.html,.htm,.rtf"

const TEXT_FILE = /\.(?:txt|md|markdown|html?|rtf)$/i

/** Gives a model documents to learn from, one after the other. What cannot be taken is said for each. */
export async function addPersonalModelMaterial(files: readonly File[], target: PersonalModelTarget): Promise<void> {
  let taken = 0
  for (const file of files) {
    try {
      const answer = await askPersonalModel(target, "vrelAddCorpus", [await materialOf(file)])
      if (answer.ok) taken++
      else warn(`${file.name}: ${answer.error || "couldn't be read"}`)
    } catch (error) {
      warn(`${file.name}: couldn't be read (${messageOf(error).slice(0, 80)})`)
    }
  }
  if (taken === 0) return
  const { pushToast, refreshVrel } = useAppStore.getState()
  pushToast({ kind: "success", text: `Got it — ${countOf(taken, "document")} to learn from.` })
  await refreshVrel()
}

async function materialOf(file: File) {
  if (TEXT_FILE.test(file.name)) return { title: file.name, text: await file.text() }
  const data = bytesToBase64(new Uint8Array(await file.arrayBuffer()))
  return { title: file.name, filename: file.name, data_base64: data }
}
