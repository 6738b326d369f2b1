import type { JsonRecord } from "../../common/json.ts"
import type { ToolResult } from "../../common/records/tools.ts"
import { readArguments } from "../../common/tools/arguments.ts"
import { toolFailure } from "../../common/tools/result.ts"
import { type ArgumentsOf, choice, list, number, text, toolSchema } from "../../common/tools/schema.ts"
import {
  type BrainKind,
  brainKinds,
  createBrainEntry,
  getBrainEntry,
  listBrainEntries,
  searchBrain,
} from "./brainEntries.ts"

const DEFAULT_HITS = 8
const MAX_HITS = 20
const EXCERPT_LENGTH = 300

const searchParameters = {
  "query*": text(),
  limit: number(`How many entries. Default ${DEFAULT_HITS}, at most ${MAX_HITS}.`),
}
const readParameters = { id: text("From brain_search."), title: text("The exact title, when you have no id.") }
const saveParameters = {
  "title*": text(),
  "content*": text("Markdown."),
  "kind*": choice(brainKinds.map(({ key }) => key) as readonly BrainKind[]),
  tags: list(text()),
  source_label: text("Where the knowledge comes from."),
  status: choice(["draft", "active"], "Active only when the user has approved the entry."),
}

const searchSchema = toolSchema(
  "brain_search",
  "Search the workspace's knowledge base (procedures, policies, facts, references, glossary). Look here before you assume how things are done.",
  searchParameters,
)
const readSchema = toolSchema("brain_read", "Read one entry in full.", readParameters)
const saveSchema = toolSchema(
  "brain_save",
  "Propose an entry that others in the workspace will need. It stays a draft until the user approves it. Never store secrets.",
  saveParameters,
)
export const brainToolSchemas = [searchSchema, readSchema, saveSchema]

/** Nothing for a tool of another family. */
export async function runBrainTool(
  name: string,
  args: JsonRecord,
  orgId: string | null,
): Promise<ToolResult | undefined> {
  const schema = brainToolSchemas.find((one) => one.function.name === name)
  if (!schema) return undefined
  try {
    // Read by the very schema that each function names.
    const read = readArguments(schema, args) as never
    const answer = await (schema === searchSchema
      ? search(read, orgId)
      : schema === readSchema
        ? readEntry(read, orgId)
        : save(read, orgId))
    return { ok: true, result: JSON.stringify(answer) }
  } catch (error) {
    return toolFailure(error instanceof Error ? error.message : String(error))
  }
}

async function search({ query, limit = DEFAULT_HITS }: ArgumentsOf<typeof searchParameters>, orgId: string | null) {
  const found = await searchBrain(query, orgId, Math.min(MAX_HITS, Math.max(1, Math.round(limit))))
  const entries = found.map(({ id, title, kind, tags, content }) => ({
    id,
    title,
    kind,
    tags,
    excerpt: content.slice(0, EXCERPT_LENGTH),
  }))
  return { ok: true, count: entries.length, entries }
}

async function readEntry({ id, title }: ArgumentsOf<typeof readParameters>, orgId: string | null) {
  const entry = await getBrainEntry(id || (await idOfTitle(title?.trim() ?? "", orgId)), true)
  const { kind, status, tags, verified_at, content } = entry
  return { ok: true, id: entry.id, title: entry.title, kind, status, tags, verified_at, content }
}

async function idOfTitle(title: string, orgId: string | null): Promise<string> {
  if (!title) throw new Error("brain_read needs an `id` or a `title`.")
  const wanted = title.toLowerCase()
  const found = (await listBrainEntries({ orgId, q: title })).find((entry) => entry.title.toLowerCase() === wanted)
  if (!found) throw new Error(`No Company Brain entry is called "${title}".`)
  return found.id
}

async function save(args: ArgumentsOf<typeof saveParameters>, orgId: string | null) {
  const { title, content, kind, tags = [], source_label = "captured from a chat", status } = args
  const entry = await createBrainEntry({
    org_id: orgId,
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
  return { ok: true, id: entry.id, title: entry.title, status: entry.status, note }
}
