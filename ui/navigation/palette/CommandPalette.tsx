import "./palette.css"
import {
  CornerDownLeft,
  FolderPlus,
  GitFork,
  Keyboard,
  type LucideIcon,
  NotebookText,
  Search,
  SquarePen,
} from "lucide-react"
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from "react"
import { NAV_TABS } from "../../kit/display/navTabs.ts"
import { KeyChip, Modal, useEscape } from "../../kit/index.ts"
import { orgDisabledTabs } from "../../models/orgPolicy.ts"
import { useAppStore } from "../../state/store.ts"
import { matchingCommands, type PaletteCommand, paletteCommands } from "./paletteCommands.ts"

/** Finds a command by its name and runs it, from the keyboard alone. */
export function CommandPalette() {
  const isOpen = useAppStore((state) => state.ui.commandPaletteOpen)
  const close = () => useAppStore.getState().toggleCommandPalette(false)
  useEscape(isOpen, close)
  return (
    <Modal open={isOpen} onClose={close} align="top" label="Command palette">
      <Palette key={useCountOpenings(isOpen)} onClose={close} />
    </Modal>
  )
}

/** Each opening begins anew, also while the last one still fades out. */
function useCountOpenings(isOpen: boolean): number {
  const [{ count, wasOpen }, setOpenings] = useState({ count: 0, wasOpen: false })
  if (isOpen !== wasOpen) setOpenings({ count: count + Number(isOpen), wasOpen: isOpen })
  return count
}

function Palette({ onClose }: { onClose: () => void }) {
  const playbooks = useAppStore((state) => state.playbooks)
  const account = useAppStore((state) => state.account)
  const [query, setQuery] = useState("")
  const [selected, setSelected] = useState(0)
  const commands = useMemo(() => paletteCommands(playbooks, orgDisabledTabs(account)), [playbooks, account])
  const shown = useMemo(() => matchingCommands(commands, query), [commands, query])

  const run = (command: PaletteCommand | undefined) => {
    onClose()
    command?.run()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return
    if (event.key === "Enter") run(shown[selected])
    else if (event.key === "ArrowDown") setSelected((selected + 1) % Math.max(shown.length, 1))
    else if (event.key === "ArrowUp") setSelected(selected > 0 ? selected - 1 : Math.max(shown.length - 1, 0))
    else return
    event.preventDefault()
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys come from the search box in it
    <section className="palette" onKeyDown={onKeyDown}>
      <label>
        <Search className="i" />
        <input
          data-autofocus
          role="combobox"
          aria-expanded="true"
          aria-controls="palette-commands"
          aria-activedescendant={shown[selected] && `palette-${shown[selected].id}`}
          aria-label="Command"
          placeholder="Type a command or search…"
          spellCheck={false}
          value={query}
          onChange={({ currentTarget }) => {
            setQuery(currentTarget.value)
            setSelected(0)
          }}
        />
        <KeyChip>Esc</KeyChip>
      </label>
      {shown.length === 0 && <p role="status">No matches for “{query}”.</p>}
      <div id="palette-commands" role="listbox" aria-label="Commands">
        {shown.map((command, index) => (
          <CommandRow
            key={command.id}
            command={command}
            isSelected={index === selected}
            onSelect={() => setSelected(index)}
            onRun={() => run(command)}
          />
        ))}
      </div>
    </section>
  )
}

interface CommandRowProps {
  command: PaletteCommand
  isSelected: boolean
  onSelect: () => void
  onRun: () => void
}

function CommandRow({ command: { id, label, hint }, isSelected, onSelect, onRun }: CommandRowProps) {
  const row = useRef<HTMLButtonElement>(null)
  const Icon = iconOf(id)
  useEffect(() => {
    if (isSelected) row.current?.scrollIntoView({ block: "nearest" })
  }, [isSelected])
  return (
    <button
      ref={row}
      id={`palette-${id}`}
      type="button"
      role="option"
      aria-selected={isSelected}
      tabIndex={-1}
      className="item"
      // A list that scrolls under a resting pointer must not take the selection along.
      onPointerMove={() => !isSelected && onSelect()}
      onClick={onRun}
    >
      <Icon className="i" />
      <span className="cut">{label}</span>
      {hint && <KeyChip>{hint}</KeyChip>}
      {isSelected && <CornerDownLeft className="i i14" />}
    </button>
  )
}

const icons: Readonly<Record<string, LucideIcon>> = {
  "new-chat": SquarePen,
  "fork-chat": GitFork,
  "new-project": FolderPlus,
  shortcuts: Keyboard,
}

function iconOf(commandId: string): LucideIcon {
  return icons[commandId] ?? NAV_TABS.find(({ key }) => `nav-${key}` === commandId)?.icon ?? NotebookText
}
