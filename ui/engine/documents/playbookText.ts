import type { PlaybookEntry } from "../../../common/records/automation.ts"
import { getBridge } from "../../bridge.ts"
import { quietly } from "../../state/quietly.ts"

/** The procedure of a playbook as a model reads it; its description and steps when there is no file to read. */
export async function loadPlaybookText(
  playbooks: readonly PlaybookEntry[],
  playbookId: string | undefined,
): Promise<string | undefined> {
  const playbook = playbookId ? playbooks.find(({ id }) => id === playbookId) : undefined
  if (!playbook) return undefined
  const { id, name, description, steps = [], assetRoot } = playbook
  const text = (await quietly(getBridge()?.readPlaybook?.(id)))?.trim()
  if (!text) {
    const listed = steps.length ? `\nSteps:\n${steps.map((step) => `- ${step}`).join("\n")}` : ""
    return `${name}: ${description}${listed}`
  }
  const assets = assetRoot
    ? `\n\nPLAYBOOK ASSET DIRECTORY (absolute path on disk; the script/template files referenced in the steps live here): ${assetRoot}`
    : ""
  return `${name}\n\n${text}${assets}`
}
