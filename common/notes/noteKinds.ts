import type { NoteType } from "../records/memory.ts"

export interface NoteKindInfo {
  readonly key: NoteType | "model"
  readonly label: string
  /** Name of a glyph of the page's icon set. */
  readonly icon: string
  readonly color: string
  readonly description: string
}

export const memoryNoteKinds: readonly (NoteKindInfo & { readonly key: NoteType })[] = [
  { key: "fact", label: "Fact", icon: "Lightbulb", color: "#82C8E5", description: "Durable free-form knowledge" },
  { key: "preference", label: "Preference", icon: "Heart", color: "#B8A4FF", description: "How you like things done" },
  {
    key: "entity",
    label: "Entity",
    icon: "Building2",
    color: "#7AA2F7",
    description: "Client, person, system, or matter",
  },
  { key: "metric", label: "Metric", icon: "Sigma", color: "#6AD4A3", description: "A definition recalled verbatim" },
  {
    key: "dataset",
    label: "Dataset",
    icon: "Database",
    color: "#E6B45C",
    description: "Schema, columns, quirks of a data source",
  },
  {
    key: "decision",
    label: "Decision",
    icon: "Scale",
    color: "#E89C71",
    description: "A choice that was made, and why",
  },
  {
    key: "pattern",
    label: "Pattern",
    icon: "LayoutDashboard",
    color: "#C4D67A",
    description: "A reusable approach or layout that worked",
  },
  {
    key: "episode",
    label: "Episode",
    icon: "History",
    color: "#9AA0A6",
    description: "A session summary; promote what should last",
  },
]

/** What the personal model has learned. It is never a note file, so it stands outside the note types. */
export const modelNoteKind: NoteKindInfo = {
  key: "model",
  label: "Model",
  icon: "Sparkles",
  color: "#E58FB1",
  description: "Learned by your model - lives in its weights, not as a note",
}

export function memoryKindInfo(type: string): NoteKindInfo {
  if (type === modelNoteKind.key) return modelNoteKind
  return memoryNoteKinds.find((kind) => kind.key === type) ?? memoryNoteKinds[0]!
}
