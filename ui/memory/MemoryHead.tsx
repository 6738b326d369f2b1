import { Brain, Globe, Layers, Plus, Vault } from "lucide-react"
import { countOf } from "../../common/countOf.ts"
import type { MemoryNote, MemoryVault } from "../../common/records/memory.ts"
import { Button, SearchField, SegmentedControl, SelectField } from "../kit/index.ts"
import { projectOptions } from "../state/namedProjects.ts"
import { useAppStore } from "../state/store.ts"
import { scopeLabel, scopesOf } from "./shownNotes.ts"

export type MemoryMode = "graph" | "brain"

interface MemoryHeadProps {
  mode: MemoryMode
  onMode: (mode: MemoryMode) => void
  vaults: readonly MemoryVault[]
  vault: MemoryVault | undefined
  onVault: (id: string) => void
  notes: readonly MemoryNote[]
  scope: string
  onScope: (scope: string) => void
  noteCount: number
  linkCount: number
  searchText: string
  onSearch: (text: string) => void
  onNew: () => void
}

export function MemoryHead(props: MemoryHeadProps) {
  const { mode, onMode, notes, noteCount, linkCount, searchText, onSearch, onNew } = props
  return (
    <header className="view-head">
      <Brain className="i" />
      <h1>Memory</h1>
      {mode === "graph" && (
        <>
          <VaultPicker {...props} />
          <ScopePicker {...props} />
          <small>
            {countOf(noteCount, "note")} · {countOf(linkCount, "link")}
          </small>
        </>
      )}
      <i className="grow" />
      {mode === "graph" && <SearchField placeholder="Search memory…" value={searchText} onChange={onSearch} />}
      <SegmentedControl
        label="What to show"
        value={mode}
        onChange={onMode}
        options={[
          { value: "graph", label: "Graph" },
          { value: "brain", label: "Brain" },
        ]}
      />
      {mode === "graph" && (
        <Button variant={notes.length === 0 ? "ghost" : "primary"} title="New note" onClick={onNew}>
          <Plus className="i i14" /> <span>New note</span>
        </Button>
      )}
    </header>
  )
}

function VaultPicker({ vaults, vault, onVault }: Pick<MemoryHeadProps, "vaults" | "vault" | "onVault">) {
  if (vaults.length < 2 || !vault) return null
  return (
    <SelectField
      variant="ghost"
      title="Which memory vault this page is showing"
      ariaLabel="Vault"
      value={vault.id}
      menuWidth={260}
      options={vaults.map(({ id, name, noteCount = 0, path }) => ({
        value: id,
        label: name || "Memory",
        hint: countOf(noteCount, "note"),
        title: path,
        icon: <Vault className="i i14" />,
      }))}
      onChange={onVault}
    />
  )
}

function ScopePicker({ notes, scope, onScope }: Pick<MemoryHeadProps, "notes" | "scope" | "onScope">) {
  const projects = useAppStore((state) => state.projects)
  const known = projectOptions(projects)
  return (
    <SelectField
      variant="ghost"
      ariaLabel="Scope"
      value={scope}
      menuWidth={220}
      options={scopesOf(notes).map((id) => ({
        value: id,
        label: scopeLabel(id, projects, notes),
        hint: known.find(({ value }) => value === id)?.hint,
        icon: id === "global" ? <Globe className="i i14" /> : id === "all" ? <Layers className="i i14" /> : undefined,
      }))}
      onChange={onScope}
    />
  )
}
