import { countOf } from "../../../common/countOf.ts"
import { listed, type Operation } from "./operation.ts"

/** Notes what is to be blackened. That happens at the end of the call, when the page becomes a picture. */
export const redact: Operation = async (editing, edit) => {
  const hits = await editing.locate(edit)
  for (const { page, slices } of hits) editing.hide(page, slices)
  editing.redactedWordings.push(edit.find!)
  return `redacted ${countOf(hits.length, "place")} (pages ${listed(editing.numbersOf(hits))})`
}
