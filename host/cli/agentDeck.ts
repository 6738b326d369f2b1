import { readFile } from "node:fs/promises"
import { textOf } from "../../common/json.ts"
import type { LibraryEntry } from "../../common/records/library.ts"
import type { MemoryNote } from "../../common/records/memory.ts"
import type {
  DeckItem,
  PromptDescriptor,
  PromptText,
  ResourceDescriptor,
  ResourceText,
} from "../../common/records/terminals.ts"
import type { LibraryStore } from "../library/store.ts"
import { buildPrompt, promptDescriptors, promptText, RESOURCES, readBuiltinResource } from "../mcp/builtinDeck.ts"

const MAX_DOCUMENT_CHARS = 204_800
const MAX_NAME_CHARS = 40
const MAX_BLURB_CHARS = 100

/** The prompts and texts that command-line agents are offered: the application's own, and the user's. */
export interface AgentDeck {
  prompts(): readonly PromptDescriptor[]
  prompt(name: string, args: Readonly<Record<string, unknown>>): PromptText | null
  resources(): readonly ResourceDescriptor[]
  resource(uri: string): Promise<ResourceText | null>
}

interface Sources {
  items(): readonly DeckItem[]
  library(): Pick<LibraryStore, "list" | "find" | "fileOf">
  notes(): Promise<readonly MemoryNote[]>
  /** Takes saved keys out of what agents are to read. */
  hideKeys(text: string): string
}

const memoryIndex: ResourceDescriptor = {
  uri: "pmr://memory/index",
  name: "Memory vault index",
  description:
    "Every note in the Pelmora memory vault: name, type, scope and a one-line excerpt. Read a specific note with the read_memory tool.",
  mimeType: "text/markdown",
}

/** Everything is read anew for each question, so that an agent sees what the user has just saved. */
export function createAgentDeck({ items, library, notes, hideKeys }: Sources): AgentDeck {
  const saved = () => items().filter(({ kind }) => kind === "prompt")

  return {
    prompts() {
      const builtin = promptDescriptors()
      const names = new Set(builtin.map(({ name }) => name))
      return [
        ...builtin,
        ...saved()
          .map(savedDescriptor)
          .filter(({ name }) => !names.has(name)),
      ]
    },

    prompt(name, args) {
      const builtin = buildPrompt(name, args)
      if (builtin) return builtin
      const item = saved().find((one) => deckPromptName(one) === name)
      if (!item) return null
      const extra = textOf(args.args).trim()
      const text = item.text.includes("{{args}}")
        ? item.text.replaceAll("{{args}}", () => extra)
        : [item.text, extra].filter(Boolean).join("\n\n")
      return promptText(item.description || item.label, text)
    },

    resources: () => [...RESOURCES, memoryIndex, ...library().list().flatMap(documentResource)],

    async resource(uri) {
      if (uri === memoryIndex.uri)
        return { uri, mimeType: memoryIndex.mimeType, text: hideKeys(indexText(await notes())) }
      const builtin = readBuiltinResource(uri)
      if (builtin) return builtin
      const [, id] = /^pmr:\/\/library\/(.+)$/.exec(uri) ?? []
      const entry = id ? library().find(id) : undefined
      const [resource] = entry ? documentResource(entry) : []
      const file = resource && library().fileOf(entry)
      const text = file ? await readFile(file, "utf8").catch(() => null) : null
      if (!entry || !resource || text === null) return null
      return { uri, mimeType: resource.mimeType, text: shortened(hideKeys(text), entry.bytes) }
    },
  }
}

/** The command that a saved prompt becomes. Its beginning keeps it apart from the application's own. */
export function deckPromptName({ id, label }: Pick<DeckItem, "id" | "label">): string {
  const words = (label || id)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "_")
    .replace(/^_|_$/g, "")
    .slice(0, MAX_NAME_CHARS)
  return `my_${words || id}`
}

const savedDescriptor = (item: DeckItem): PromptDescriptor => ({
  name: deckPromptName(item),
  title: item.label || "Saved prompt",
  description: item.description || blurb(item.text),
  arguments: [{ name: "args", description: "Optional extra instructions appended to the prompt.", required: false }],
})

const blurb = (text: string) => (text.length > MAX_BLURB_CHARS ? `${text.slice(0, MAX_BLURB_CHARS - 3)}…` : text)

/** None for a document that is no text. */
function documentResource({ id, kind, title, description }: LibraryEntry): readonly ResourceDescriptor[] {
  if (kind !== "markdown" && kind !== "html") return []
  return [
    {
      uri: `pmr://library/${id}`,
      name: title || "Untitled document",
      description: kind === "html" ? `${description} (HTML dashboard)` : description,
      mimeType: `text/${kind}`,
    },
  ]
}

const shortened = (text: string, bytes: number) =>
  text.length > MAX_DOCUMENT_CHARS
    ? `${text.slice(0, MAX_DOCUMENT_CHARS)}\n\n…[truncated: document is ${bytes} bytes]`
    : text

function indexText(notes: readonly MemoryNote[]): string {
  const lines = notes.map(({ name, type, scope, scopeName, excerpt }) => {
    const place = scope === "global" ? scope : scopeName || "project"
    return `- **${name}** (${type || "note"}, ${place})${excerpt ? ` — ${excerpt}` : ""}`
  })
  return `# Memory vault\n\n${lines.join("\n") || "(empty)"}`
}
