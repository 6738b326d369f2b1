import { parseByoModelId } from "../../../common/models/byoModelId.ts"
import { findModel, modelSlugKey } from "../../models/modelRows.ts"
import { standInFor, standInRow } from "../../models/standIns.ts"
import { useAppStore } from "../../state/store.ts"

/** The name of a model by its id or slug. One that is in no list is named after its slug: "maker/some-model-2". */
export function useModelName(id: string | undefined): string {
  return useAppStore((state) => {
    if (!id) return ""
    const { byoModels, models, standIns } = state
    const standIn = standIns?.models.find((model) => model.id === id)
    if (standIns && standIn) return standInRow(standIn, standIns, state).name
    const row = findModel(id, state) ?? [...byoModels, ...models].find((row) => modelSlugKey(row) === id.toLowerCase())
    return row?.name ?? wordsOf(parseByoModelId(id)?.model ?? id)
  })
}

/** For a model that is chosen and has yet to answer: the model key may run another one in its place. */
export function useAnsweringModelName(id: string | undefined): string {
  return useModelName(useAppStore((state) => id && (standInFor(id, state)?.id ?? id)))
}

function wordsOf(slug: string): string {
  const words = (slug.split("/").at(-1) ?? slug).split("-")
  const name = words.map((word) => word.slice(0, 1).toUpperCase() + word.slice(1)).join(" ")
  // As the lists write it, which may arrive a moment later.
  return name.replace(/^Gpt /, "GPT-")
}
