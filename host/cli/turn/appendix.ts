import { createHash } from "node:crypto"
import { readFile } from "node:fs/promises"
import { join } from "node:path"
import type { CliTurnRequest } from "../../../common/records/terminals.ts"
import { writeAtomic } from "../../files/writeAtomic.ts"
import type { CliTurnOptions } from "./engine.ts"

/** Where the agent finds what the application has for it. */
export interface Appendix {
  /** The user's own text in place of ours, when it is there. */
  readonly ownText: string
  readonly capabilities: string
  readonly library: string
  /** The folders of the chat's vaults; of the first vault when the chat does not say. */
  vaults(ids: readonly string[] | undefined): readonly { readonly name: string; readonly path: string }[]
  /** The path of a file in the user-data folder. */
  dataFile(name: string): string
}

/** The turn as the agent gets it: Claude reads the appendix as a file each time, the others once, before the prompt. */
export async function withAppendix(engine: string, request: CliTurnRequest, places: Appendix): Promise<CliTurnOptions> {
  const { appendix, appendixFirstTurn, appendixExtra, memoryVaultIds, ...given } = request
  const turn = { ...given, isNewSession: !given.sessionId || appendixFirstTurn === true }
  if (!appendix || (engine !== "claude" && !turn.isNewSession)) return turn
  const own = await readFile(places.ownText, "utf8").catch(() => "")
  const text = [own.trim() ? own : cliAppendixText(places, memoryVaultIds ?? undefined), appendixExtra?.trim()]
    .filter(Boolean)
    .join("\n\n")
  if (engine !== "claude") return { ...turn, prompt: `${text}\n\n---\n\n${turn.prompt}` }
  const file = await writeCliAppendixFile(text, places).catch(() => undefined)
  return file ? { ...turn, appendSystemPromptFile: file } : turn
}

/** Named after its content: turns that begin together never get each other's, and an agent's cache stays valid. */
async function writeCliAppendixFile(text: string, { dataFile }: Appendix): Promise<string> {
  const digest = createHash("sha1").update(text).digest("hex")
  const file = dataFile(`cli-appendix.${digest.slice(0, 12)}.md`)
  const written = await readFile(file, "utf8").catch(() => null)
  if (written !== text) await writeAtomic(file, text)
  return file
}

const EXAMPLE_QUESTION = {
  questions: [
    {
      header: "Approach",
      question: "Which approach should I take?",
      multiSelect: false,
      options: [
        { label: "Option A", description: "trade-offs" },
        { label: "Option B", description: "trade-offs" },
      ],
    },
  ],
}

const EXAMPLE_TASK = {
  title: "Fix stale README badge",
  tldr: "1-2 plain sentences for the user.",
  prompt: "Self-contained brief for a fresh chat with NO memory of this conversation — exact paths + context.",
}

function cliAppendixText(places: Appendix, vaultIds: readonly string[] | undefined): string {
  const { capabilities, library } = places
  return `# Pelmora environment

You are running inside Pelmora, a desktop AI workspace. Beyond your normal capabilities, the host app exposes Pelmora-exclusive tools, fence protocols, and playbooks — documented as an Indexed Quire Bundle Format (QBF) capability bundle: a folder of markdown concept files you read with your ordinary file tools.

## Before you respond — read the capability index
- The capability index is: ${join(capabilities, "index.md")}
- READ IT at the start of this session, before you act. It is a short catalog of every Pelmora-specific capability — asking the user a question, flagging out-of-scope follow-up tasks, live UI artifacts, saving documents to the Library, the memory vault, and playbooks — each with a one-line description and the path to its concept file.
- Paths in the index are relative to the bundle root ${capabilities}. Before you USE a capability, read its concept file for the exact format: these fences and protocols must be emitted verbatim or Pelmora will not recognise them.
- This bundle is how Pelmora tells you what it can do. If a task could use one of these capabilities, consult the index first rather than guessing or relying on general training.

## Two proactive conventions — keep these ready (full rules in the bundle)
You emit these UNPROMPTED, so hold them up front rather than looking them up. Use both sparingly.
- ASK THE USER when you are genuinely blocked on a decision only they can make. Emit this fence, then END your turn (full rules: tools/ask-user.md):
\`\`\`pmr-question
${JSON.stringify(EXAMPLE_QUESTION)}
\`\`\`
- FLAG AN OUT-OF-SCOPE FOLLOW-UP when you notice one mid-task. Emit this fence and CONTINUE working — it does not end your turn (full rules: tools/flag-task.md):
\`\`\`pmr-task
${JSON.stringify(EXAMPLE_TASK)}
\`\`\`
For every other capability (artifacts, Library, workflows, memory, playbooks), consult the index.

## Key locations
${memoryLine(places, vaultIds)}
- Library — saved documents & dashboards: ${library}
- Capability bundle — the QBF concept files described above: ${capabilities}

## Conventions
- The chat's working folder is your cwd — keep project work there; the vault/library/bundle paths above are app-level, not project-level.
- The vault and library are user-owned local data stores. Edit carefully; never bulk-delete.`
}

function memoryLine(places: Appendix, vaultIds: readonly string[] | undefined): string {
  const vaults = places.vaults(vaultIds)
  const [first] = vaults
  if (!first) return "- Memory: off for this chat. Do not read or write any memory folder."
  if (vaults.length === 1) {
    return `- Memory vault — durable cross-chat notes; itself an QBF bundle with its own index.md catalog: ${first.path}`
  }
  return [
    "- Memory vaults — durable cross-chat notes, each an QBF bundle with its own index.md catalog. This chat uses ONLY these; do not read or write any other memory folder:",
    ...vaults.map(({ name, path }) => `    - ${name}: ${path}`),
  ].join("\n")
}
