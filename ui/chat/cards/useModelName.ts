import { findModel, modelSlugKey } from "../../models/modelRows.ts"
import { useAppStore } from "../../state/store.ts"

/** The name of a model by its id or slug. One that is not known goes by what it is called in requests. */
export function useModelName(id: string | undefined): string {
  return useAppStore(({ byoModels, models, orAllModels }) => {
    if (!id) return ""
    const isNamed = (row: (typeof models)[number]) => row.id === id || modelSlugKey(row) === id.toLowerCase()
    return (byoModels.find(isNamed) ?? models.find(isNamed) ?? findModel(id, models, orAllModels))?.name ?? id
  })
}
