import { brainKindNames } from "../../common/records/brain.ts"
import { choice, list, number, text } from "../../common/tools/schema.ts"
import { createBrainEntry, getBrainEntry, listBrainEntries, searchBrain } from "./brainEntries.ts"
import { schemaTool, toolFamily } from "./schemaTool.ts"

const DEFAULT_HITS = 8
const MAX_HITS = 20
const EXCERPT_LENGTH = 300

interface BrainContext {
  /** The team whose entries are meant; null for the account's own. */
  readonly brainOrgId: string | null
}

const search = schemaTool({
  name: "brain_search",
  description:
    "Search the workspace's knowledge base (procedures, policies, facts, references, glossary). Look here before you assume how things are done.",
  parameters: {
    "query*": text(),
    limit: number(`How many entries. Default ${DEFAULT_HITS}, at most ${MAX_HITS}.`),
  },
  async run({ query, limit = DEFAULT_HITS }, { brainOrgId }: BrainContext) {
    const found = await searchBrain(query, brainOrgId, Math.min(MAX_HITS, Math.max(1, Math.round(limit))))
    const entries = found.map(({ id, title, kind, tags, content }) => ({
      id,
      title,
      kind,
      tags,
      excerpt: content.slice(0, EXCERPT_LENGTH),
    }))
    return { count: entries.length, entries }
  },
})

const read = schemaTool({
  name: "brain_read",
  description: "Read one entry in full.",
  parameters: { id: text("From brain_search."), title: text("The exact title, when you have no id.") },
  async run({ id, title }, { brainOrgId }: BrainContext) {
    const entry = await getBrainEntry(id || (await idOfTitle(title?.trim() ?? "", brainOrgId)), true)
    const { kind, status, tags, verified_at, content } = entry
    return { id: entry.id, title: entry.title, kind, status, tags, verified_at, content }
  },
})

async function idOfTitle(title: string, orgId: string | null): Promise<string> {
  if (!title) throw new Error("brain_read needs an `id` or a `title`.")
  const wanted = title.toLowerCase()
  const found = (await listBrainEntries({ orgId, q: title })).find((entry) => entry.title.toLowerCase() === wanted)
  if (!found) throw new Error(`No Company Brain entry is called "${title}".`)
  return found.id
}

const save = schemaTool({
  name: "brain_save",
  description:
    "Propose an entry that others in the workspace will need. It stays a draft until the user approves it. Never store secrets.",
  parameters: {
    "title*": text(),
    "content*": text("Markdown."),
    "kind*": choice(brainKindNames),
    tags: list(text()),
    source_label: text("Where the knowledge comes from."),
    status: choice(["draft", "active"], "Active only when the user has approved the entry."),
  },
  async run(args, { brainOrgId }: BrainContext) {
    const { title, content, kind, tags = [], source_label = "captured from a chat", status } = args
    const entry = await createBrainEntry({
      org_id: brainOrgId,
      title,
      content,
      kind,
      tags,
      sources: [{ type: "chat", label: source_label }],
      status: status === "active" ? "active" : "draft",
    })
    const note =
      entry.status === "active"
        ? "Saved. Everyone in the workspace can find it."
        : "Saved as a draft. The user has to approve it on the Memory page, under Brain."
    return { id: entry.id, title: entry.title, status: entry.status, note }
  },
})

export const brainTools = toolFamily([search, read, save])
