import { useShallow } from "zustand/react/shallow"
import type { ModelLists } from "../../models/modelRows.ts"
import { useAppStore } from "../../state/store.ts"

export const useModelLists = (): ModelLists =>
  useAppStore(
    useShallow(({ models, byoModels, orAllModels, standIns }) => ({ models, byoModels, orAllModels, standIns })),
  )
