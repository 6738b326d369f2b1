import { Folder, Globe } from "lucide-react"
import { memoryNoteKinds } from "../../../common/notes/noteKinds.ts"
import type { Project } from "../../../common/records/workspace.ts"
import { NamedIcon, SelectField, Toggle } from "../../kit/index.ts"
import { projectOptions } from "../../state/namedProjects.ts"
import type { NoteForm } from "./noteForm.ts"
import { TagsBox } from "./TagsBox.tsx"
import type { NoteChange } from "./useNote.ts"

interface NoteFieldsProps {
  note: NoteForm
  projects: readonly Project[]
  /** Each field is saved at once. */
  onSave: (change: NoteChange) => void
}

const kinds = memoryNoteKinds.map(({ key, label, icon, color, description }) => ({
  value: key,
  label,
  hint: description,
  icon: <NamedIcon name={icon} style={{ color }} />,
}))

export function NoteFields({ note, projects, onSave }: NoteFieldsProps) {
  const { type, scope, scopeName, tags, pinned } = note
  const scopes = [
    { value: "global", label: "Global", icon: <Globe className="i" /> },
    ...projectOptions(projects).map((option) => ({ ...option, icon: <Folder className="i" /> })),
  ]
  const isKnown = scopes.some(({ value }) => value === scope)
  // The project of a note may be one of another computer.
  const own = isKnown ? [] : [{ value: scope, label: scopeName || scope, icon: <Folder className="i" /> }]
  const saveScope = (id: string) => {
    const project = projects.find((one) => one.id === id)
    if (id === "global") onSave(() => ({ scope: id, scopeName: "" }))
    else if (project) onSave(() => ({ scope: id, scopeName: project.name }))
  }
  return (
    <div className="note-fields">
      <SelectField
        size="sm"
        ariaLabel="Kind"
        value={type}
        options={kinds}
        menuWidth={280}
        onChange={(key) => onSave(() => ({ type: key }))}
      />
      <SelectField
        size="sm"
        ariaLabel="Scope"
        value={scope}
        options={[...scopes, ...own]}
        align="right"
        menuWidth={240}
        onChange={saveScope}
      />
      <TagsBox tags={tags} onChange={(change) => onSave((stored) => ({ tags: change(stored.tags) }))} />
      <Toggle
        checked={pinned}
        onChange={(next) => onSave(() => ({ pinned: next }))}
        label={
          <>
            Pinned{" "}
            <small>Given to the assistant with every message in this scope. There is room for a few short notes.</small>
          </>
        }
      />
    </div>
  )
}
