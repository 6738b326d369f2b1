import { inPortions } from "../../../common/inPortions.ts"
import { mapWithConcurrency } from "../../../common/mapWithConcurrency.ts"
import { smallModel } from "../../../common/models/ownModels.ts"
import { completeOnce } from "../../models/oneShot.ts"
import { hideKeys } from "../../tools/hideKeys.ts"
import { BRAIN_IMPORT_PROMPT, type BrainProposal, parseBrainProposal } from "./proposals.ts"

const BRAIN_IMPORT_MODEL = smallModel.slug
/** As much as the few entries that a model may propose for it can hold. */
const MAX_CHARS = 12_000
const PORTIONS_AT_ONCE = 3

/** A model's proposals for a document. A long one is read in portions; fails when one of them could not be read. */
export async function proposeEntries(document: string): Promise<readonly BrainProposal[]> {
  const portions = inPortions(await hideKeys(document), MAX_CHARS)
  const request = { model: BRAIN_IMPORT_MODEL, system: BRAIN_IMPORT_PROMPT, temperature: 0 }
  const proposed = await mapWithConcurrency(portions, PORTIONS_AT_ONCE, async (user) =>
    parseBrainProposal(await completeOnce({ ...request, user })),
  )
  return proposed.flat()
}
