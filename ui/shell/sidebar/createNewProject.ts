import { useAppStore } from "../../state/store.ts"

export const createNewProject = (): void => {
  useAppStore.getState().createProject("New project")
}
