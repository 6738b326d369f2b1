import type { PlaybookEntry } from "../../../common/records/automation.ts"
import type { NavTab } from "../../../common/records/workspace.ts"
import { exactFirst, searchFor } from "../../../common/searchFor.ts"
import { useAppStore } from "../../state/store.ts"

export interface PaletteCommand {
  readonly id: string
  readonly label: string
  /** The keys that do the same. */
  readonly hint?: string
  readonly run: () => void
}

const tabs: readonly (readonly [tab: NavTab, name: string, keys: string])[] = [
  ["sessions", "Sessions", "Ctrl+1"],
  ["workflows", "Workflows", "Ctrl+Alt+W"],
  ["forktree", "Fork Tree", "Ctrl+4"],
  ["library", "Library", "Ctrl+2"],
  ["memory", "Memory", "Ctrl+5"],
  ["settings", "Settings", "Ctrl+3"],
]

/** Everything that the palette can do, in its order. */
export function paletteCommands(
  playbooks: readonly PlaybookEntry[],
  disabledTabs: ReadonlySet<string>,
): readonly PaletteCommand[] {
  const app = useAppStore.getState
  return [
    ...tabs
      .filter(([tab]) => !disabledTabs.has(tab))
      .map(([tab, name, hint]) => ({ id: `nav-${tab}`, label: `Go to ${name}`, hint, run: () => app().setNav(tab) })),
    {
      id: "new-chat",
      label: "New chat",
      hint: "Ctrl+N",
      run() {
        app().setNav("sessions")
        app().createChat()
      },
    },
    {
      id: "fork-chat",
      label: "Fork current chat",
      run() {
        const { activeChatId, chats, forkChat, setNav } = app()
        if (!chats[activeChatId]) return
        forkChat(activeChatId, undefined, { activate: true })
        setNav("sessions")
      },
    },
    { id: "new-project", label: "New project", run: () => void app().createProject("New project") },
    {
      id: "shortcuts",
      label: "Keyboard shortcuts",
      hint: "Ctrl+Shift+?",
      run: () => app().toggleShortcuts(true),
    },
    ...playbooks.map(({ id, name, description }) => ({
      id: `pb-${id}`,
      label: `Run playbook: ${name}`,
      run() {
        app().setNav("sessions")
        app().attachPlaybook(id)
        app().sendMessage(`/${id.split(".").at(-1)} ${description}`)
      },
    })),
  ]
}

export function matchingCommands(commands: readonly PaletteCommand[], query: string): readonly PaletteCommand[] {
  const isMeant = searchFor(query)
  const found = commands.filter(({ label }) => isMeant(label))
  return exactFirst(found, query, ({ label }) => [label, label.replace(/^[^:]*: /, "")])
}
