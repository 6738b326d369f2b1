import { useBusy } from "../../kit/index.ts"
import { useAppStore } from "../../state/store.ts"
import { createNewProject } from "./createNewProject.ts"

/** A double click makes one. */
export function useNewItems() {
  const { createChat } = useAppStore.getState()
  const [, startChat] = useBusy(async () => createChat())
  const [, startProject] = useBusy(async () => createNewProject())
  return { startChat, startProject }
}
