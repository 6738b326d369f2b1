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
  const paths = playbookId ? (playbookFiles ?? []).map(({ path }) => path) : []
  if (!folder) return whereTheyAre(paths)
  const bridge = getBridge()
  const playbook = useAppStore.getState().playbooks.find(({ id }) => id === playbookId)
  if (playbook?.assetRoot) await quietly(bridge?.stagePlaybookAssets?.(playbook.id, folder))
  await quietly(bridge?.templates?.stage?.(templateIds ?? [], folder))
  if (paths.length === 0) return ""
  const { staged = [], left = [] } = (await quietly(bridge?.stageFiles?.(paths, folder))) ?? {}
  const isRenamed = staged.some((name) => !paths.some((path) => lastPathPart(path) === name))
  const names = `The files that the user has picked for this playbook are in the working folder as ${staged.join(", ")}. Use these: another file there with a similar name is not the one that they mean.`
  return [isRenamed && names, whereTheyAre(left)].filter(Boolean).join("\n\n")
}

const whereTheyAre = (paths: readonly string[]): string =>
  paths.length > 0
    ? `The user has picked these files for this playbook too. They are not in the working folder: use them where they are.\n${paths.map((path) => `- ${path}`).join("\n")}`
    : ""
