import type { Chat } from "../../../common/records/chat.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"

/** Puts the files of the chat's playbook and templates into the working folder. What fails is left out. */
export async function stageFiles({ playbookId, playbookFiles, templateIds }: Chat, folder: string): Promise<void> {
  const bridge = getBridge()
  const playbook = useAppStore.getState().playbooks.find(({ id }) => id === playbookId)
  if (playbook?.assetRoot) await quietly(bridge?.stagePlaybookAssets?.(playbook.id, folder))
  await quietly(bridge?.templates?.stage?.(templateIds ?? [], folder))
  if (playbookId && playbookFiles?.length) {
    await quietly(
      bridge?.stageFiles?.(
        playbookFiles.map(({ path }) => path),
        folder,
      ),
    )
  }
}
