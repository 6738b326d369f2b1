/** A slash command of the application itself, offered in every chat. */
export interface AppSlashCommand {
  readonly name: string
  readonly description: string
  readonly category: string
  readonly icon: string
  readonly action: "new-playbook"
}

export const appSlashCommands: readonly AppSlashCommand[] = [
  {
    name: "/new-playbook",
    description: "Author a new reusable playbook",
    category: "Window & Panels",
    icon: "BookPlus",
    action: "new-playbook",
  },
]
