import type { BrainEntry, BrainExport, BrainFile, BrainKind } from "../../common/records/brain.ts"
import { callServer } from "../account/callServer.ts"

export type { BrainEntry, BrainKind }

/** The kinds of knowledge in the Company Brain, in their fixed order. */
export const brainKinds: readonly { readonly key: BrainKind; readonly label: string; readonly hint: string }[] = [
  { key: "procedure", label: "Procedures", hint: "How we do things — step by step" },
  { key: "policy", label: "Policies", hint: "Rules and constraints we follow" },
  { key: "fact", label: "Facts", hint: "Things that are true here" },
  { key: "reference", label: "References", hint: "Where things live" },
  { key: "glossary", label: "Glossary", hint: "What our words mean" },
]

export interface BrainFilter {
  /** Without a team the account's own entries are meant. */
  readonly orgId?: string | null
  readonly kind?: BrainKind
  readonly status?: BrainEntry["status"]
  readonly q?: string
  readonly tag?: string
}

export async function listBrainEntries({ orgId, ...filter }: BrainFilter): Promise<readonly BrainEntry[]> {
  return (await callServer("brainList", { ...filter, ...(orgId && { org_id: orgId }) })).entries
}

export async function searchBrain(query: string, orgId: string | null, limit: number): Promise<readonly BrainEntry[]> {
  return (await callServer("brainSearch", query, orgId || null, limit)).entries
}

type NewEntry = Pick<BrainEntry, "kind" | "title" | "content"> &
  Partial<Pick<BrainEntry, "tags" | "sources" | "status">> & { readonly org_id?: string | null }

export const createBrainEntry = (body: NewEntry): Promise<BrainEntry> =>
  callServer("brainCreate", { ...body, org_id: body.org_id || null })

/** `consulted` counts the reading as a use of the entry. */
export const getBrainEntry = (id: string, consulted?: boolean): Promise<BrainEntry> =>
  consulted ? callServer("brainGet", id, true) : callServer("brainGet", id)

type EntryChange = Partial<NewEntry> & {
  readonly revision: number
  readonly verify?: true
  readonly unverify?: true
}

/** An entry stays in the team, or with the account, that it was made for. */
export function updateBrainEntry(id: string, { org_id: _, ...change }: EntryChange): Promise<BrainEntry> {
  return callServer("brainUpdate", id, change)
}

export const deleteBrainEntry = (id: string): Promise<unknown> => callServer("brainDelete", id)

export const exportBrain = (orgId?: string | null): Promise<BrainExport> =>
  orgId ? callServer("brainExport", orgId) : callServer("brainExport")

const LINK_LIFE_MS = 10_000

/** Offers an export as one Markdown file. */
export function downloadBrainSkills(files: readonly BrainFile[], workspaceName: string): void {
  const text = files
    .map(({ path, content }) => (path === "SKILL.md" ? content : `\n\n---\n<!-- ${path} -->\n\n${content}`))
    .join("")
  const link = document.createElement("a")
  link.href = URL.createObjectURL(new Blob([text], { type: "text/markdown" }))
  const name = workspaceName
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-$/, "")
  link.download = `${name || "company"}-brain-skills.md`
  link.click()
  setTimeout(() => URL.revokeObjectURL(link.href), LINK_LIFE_MS)
}
