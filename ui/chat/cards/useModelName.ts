import { findModel, modelSlugKey } from "../../models/modelRows.ts"
import { useAppStore } from "../../state/store.ts"

/** The name of a model by its id or slug. One that is in no list is named after its slug: "maker/some-model-2". */
export function useModelName(id: string | undefined): string {
  return useAppStore(({ byoModels, models, orAllModels }) => {
    if (!id) return ""
    const isNamed = (row: (typeof models)[number]) => row.id === id || modelSlugKey(row) === id.toLowerCase()
    return (byoModels.find(isNamed) ?? models.find(isNamed) ?? findModel(id, models, orAllModels))?.name ?? wordsOf(id)
  })
}

function wordsOf(slug: string): string {
  const words = (slug.split("/").at(-1) ?? slug).split("-")
  return words.map((word) => word.slice(0, 1).toUpperCase() + word.slice(1)).join(" ")
}
