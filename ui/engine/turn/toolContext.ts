import { cloudIdOf } from "../../state/cloud/cloudMirrors.ts"
import { useAppStore } from "../../state/store.ts"
import type { PageToolContext } from "../tools/pageTool.ts"
import type { EngineRun } from "./engineRun.ts"

/** What the tools of the page get to know of a run and of the workspace. */
export function toolContext(run: EngineRun): PageToolContext {
  const { chatId } = run.turn
  const state = useAppStore.getState()
  return {
    chatId,
    folder: run.folder,
    hearing: run.model.hearing,
    brainOrgId: state.settings.brainOrgId ?? null,
    teams: state.orgs.filter(({ suspended }) => !suspended),
    artifacts: () => useAppStore.getState().chats[chatId]?.artifacts ?? [],
    library: state.library,
    cloudCopyOf: (documentId) => cloudIdOf(documentId, useAppStore.getState()),
    upload: state.uploadLibraryDocToCloud,
    reload: state.loadCloudDocs,
    forScript: run.meta.forScript,
    run,
  }
}
