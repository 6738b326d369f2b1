import type { Chat } from "../../../common/records/chat.ts"
import { getBridge } from "../../bridge.ts"
import { lastPathPart } from "../../state/folders.ts"
import { quietly } from "../../state/quietly.ts"
import { useAppStore } from "../../state/store.ts"

/**
 * Puts the files of the chat's playbook and templates into the working folder. What fails is left out. Answers what the
 * model has to know of the files that the user has picked: "" when they have the names that the user knows.
 */
export async function stageFiles({ playbookId, playbookFiles, templateIds }: Chat, folder: string): Promise<string> {
  const bridge = getBridge()
  const playbook = useAppStore.getState().playbooks.find(({ id }) => id === playbookId)
  if (playbook?.assetRoot) await quietly(bridge?.stagePlaybookAssets?.(playbook.id, folder))
  await quietly(bridge?.templates?.stage?.(templateIds ?? [], folder))
  if (!playbookId || !playbookFiles?.length) return ""
  const paths = playbookFiles.map(({ path }) => path)
  const { staged = [] } = (await quietly(bridge?.stageFiles?.(paths, folder))) ?? {}
  if (staged.every((name) => paths.some((path) => lastPathPart(path) === name))) return ""
  return `The files that the user has picked for this playbook are in the working folder as ${staged.join(", ")}. Use these: another file there with a similar name is not the one that they mean.`
}
