import type { PlaybookEntry } from "../../../common/records/automation.ts"
import { exactFirst, searchForm } from "../../../common/searchFor.ts"
import type { CliEngine } from "../../models/engines.ts"
import type { AppSlashCommand } from "../../state/appSlashCommands.ts"

export interface SlashRow {
  /** With its "/". */
  readonly name: string
  /** What the user calls it. The command has only plain letters. */
  readonly title?: string
  readonly description: string
  readonly category: string
  readonly icon?: string
  readonly pick: SlashPick
}

/** What happens when a row is picked. */
export type SlashPick =
  | { readonly kind: "write" }
  | { readonly kind: "app"; readonly action: AppSlashCommand["action"] }
  | { readonly kind: "playbook"; readonly playbookId: string }

export interface SlashSources {
  /** Only of a chat that runs on a command-line engine. */
  readonly engine: CliEngine | undefined
  readonly appCommands: readonly AppSlashCommand[]
  readonly playbooks: readonly PlaybookEntry[]
}

const chatCommands = {
  "/compact": "Summarize the conversation so far to free context",
  "/context": "Show how much of the context is used",
  "/usage": "Show the token usage of this chat",
  "/cost": "Show what this chat has used",
  "/clear": "Start afresh; this transcript stays",
}

/** The rows of the slash menu for what was typed behind the "/". */
export function slashRows(query: string, sources: SlashSources): readonly SlashRow[] {
  const wanted = searchForm(query)
  const found = allRows(sources).filter(
    ({ name, title = "" }) => hasWordFrom(name, wanted) || hasWordFrom(title, wanted),
  )
  // A command that was typed in full is there to be sent.
  if (found.some(({ name, pick }) => pick.kind === "write" && name === `/${wanted}`)) return []
  return exactFirst(
    found,
    query,
    ({ name, title = "" }) => [name.slice(1), title],
    ({ category }) => category,
  )
}

function allRows({ engine, appCommands, playbooks }: SlashSources): readonly SlashRow[] {
  const commands: readonly SlashRow[] = engine
    ? engine.commands.map(({ name, description, handling }) => ({
        name,
        description: handling === "unsupported" ? `${description} · terminal only` : description,
        category: engine.name,
        pick: { kind: "write" },
      }))
    : Object.entries(chatCommands).map(([name, description]) => ({
        name,
        description,
        category: "Chat",
        pick: { kind: "write" },
      }))
  return [
    ...commands,
    ...appCommands.map(
      ({ name, description, category, icon, action }): SlashRow => ({
        name,
        description,
        category,
        icon,
        pick: { kind: "app", action },
      }),
    ),
    ...playbooks.map(
      (playbook): SlashRow => ({
        name: `/${playbookSlug(playbook)}`,
        title: playbook.name,
        description: playbook.description,
        category: "Playbooks",
        icon: playbook.icon,
        pick: { kind: "playbook", playbookId: playbook.id },
      }),
    ),
  ]
}

/** Only playbooks on the disk have a slug of their own. */
export function playbookSlug({ id, slug }: PlaybookEntry): string {
  return slug ?? id.replace(/^builtin\./, "")
}

/** Whether a word of the name begins with the text. */
function hasWordFrom(name: string, text: string): boolean {
  return ` ${searchForm(name)}`.replace(/[\s/]+/g, "-").includes(`-${text}`)
}
