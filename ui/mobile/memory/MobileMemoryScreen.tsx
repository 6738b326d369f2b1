import { Brain, ChevronRight, LibraryBig, Pin, Plus } from "lucide-react"
import { useEffect, useMemo, useRef, useState } from "react"
import { memoryKindInfo, memoryNoteKinds } from "../../../common/notes/noteKinds.ts"
import type { MemoryNote, MemoryVault, NoteType } from "../../../common/records/memory.ts"
import type { Project } from "../../../common/records/workspace.ts"
import { searchFor } from "../../../common/searchFor.ts"
import { factsLine } from "../../kit/display/facts.ts"
import { useAppStore } from "../../state/store.ts"
import {
  MobileChips,
  MobileEmptyState,
  MobileIconButton,
  MobileListRow,
  MobileRows,
  MobileScreen,
  MobileSearchField,
} from "../kit/index.ts"
import { useMobileNav } from "../mobileNav.ts"
import { ShortAge } from "../ShortAge.tsx"
import { MobileBrainScreen } from "./MobileBrainScreen.tsx"
import { MobileNoteScreen } from "./MobileNoteScreen.tsx"

type KindFilter = NoteType | "all"

export function MobileMemoryScreen() {
  const notes = useAppStore((state) => state.memoryNotes)
  const projects = useAppStore((state) => state.projects)
  const vaults = useAppStore((state) => state.memoryVaults)
  const { push } = useMobileNav()
  const [search, setSearch] = useState("")
  const [kind, setKind] = useState<KindFilter>("all")
  const body = useRef<HTMLDivElement>(null)
  const listed = useMemo(() => listedNotes(notes, search, kind), [notes, search, kind])
  useEffect(() => void useAppStore.getState().loadMemory(), [])
  const open = ({ name, vaultId }: MemoryNote) =>
    push(`note:${vaultId ?? ""}:${name}`, <MobileNoteScreen name={name} vaultId={vaultId} />)
  return (
    <MobileScreen flush body={body}>
      <div className="phone-tools">
        <MobileSearchField value={search} onChange={setSearch} placeholder="Search memory…" />
        <MobileIconButton
          label="New note"
          tone="accent"
          onClick={() => push("note:new", <MobileNoteScreen name={null} />)}
        >
          <Plus className="i i20" />
        </MobileIconButton>
      </div>
      <MobileChips value={kind} onChange={setKind} options={[{ key: "all", label: "All" }, ...memoryNoteKinds]} />
      <MobileListRow
        icon={<LibraryBig className="i accented" />}
        title="Company Brain"
        sub="Procedures, policies and shared knowledge — yours or your team’s"
        trailing={<ChevronRight className="i" />}
        onClick={() => push("brain", <MobileBrainScreen />)}
      />
      <hr className="phone-line" />
      {listed.length === 0 && <NoNotes isFiltered={Boolean(search.trim()) || kind !== "all"} />}
      <MobileRows items={listed} scroller={body}>
        {(note) => (
          <MobileListRow
            key={`${note.vaultId}:${note.name}`}
            icon={<Brain className="i" style={{ color: memoryKindInfo(note.type).color }} />}
            title={
              <>
                {note.pinned && <Pin className="i i12" />}
                {note.name}
              </>
            }
            sub={factsLine([
              vaultLabel(note, vaults),
              memoryKindInfo(note.type).label,
              scopeLabel(note, projects),
              note.excerpt,
            ])}
            trailing={<ShortAge at={note.updated} />}
            onClick={() => open(note)}
          />
        )}
      </MobileRows>
    </MobileScreen>
  )
}

function listedNotes(notes: readonly MemoryNote[], search: string, kind: KindFilter): readonly MemoryNote[] {
  const isMeant = searchFor(search.trim())
  return notes
    .filter(({ type }) => memoryKindInfo(type).key !== "model" && (kind === "all" || type === kind))
    .filter(({ name, excerpt, tags }) => isMeant(name, excerpt, ...tags))
    .sort((a, b) => Number(b.pinned ?? false) - Number(a.pinned ?? false) || b.updated - a.updated)
}

/** With several vaults, notes of one name can't be told apart without it. */
const vaultLabel = ({ vaultId }: MemoryNote, vaults: readonly MemoryVault[]): string | undefined =>
  vaults.length > 1 ? vaults.find(({ id }) => id === vaultId)?.name : undefined

function scopeLabel({ scope, scopeName }: MemoryNote, projects: readonly Project[]): string {
  if (scope === "global") return ""
  return scopeName || projects.find(({ id }) => id === scope)?.name || "Project"
}

function NoNotes({ isFiltered }: { isFiltered: boolean }) {
  const icon = <Brain className="i" />
  if (isFiltered)
    return <MobileEmptyState icon={icon} title="Nothing matches" body="Try a different search or filter." />
  return (
    <MobileEmptyState
      icon={icon}
      title="Your memory is empty"
      body="Save things worth keeping — ask the AI to remember something in any chat, or write a note here. Every agent recalls from this vault."
    />
  )
}
