import { connectorsById } from "../../models/connectors.ts"

// Sections that a turn appends for what this workspace, this user and this team have set up.

export interface CapabilityIndex {
  /** The catalogue of the capability bundle. */
  readonly index: string
  readonly dir: string
}

export function capabilitiesSection({ index, dir }: CapabilityIndex): string {
  return `## Pelmora capabilities
Beyond the standard tools, Pelmora exposes the capabilities catalogued below. Those that are active in this chat are already in your tool list: call them as ordinary JSON tools, whose schema is the authoritative description of their arguments. The catalogue tells you what each capability is and when to reach for it; consult it before you assume that something is impossible. For a capability that is not in your tool list, or when you are unsure when to use one, open its concept file with read_file; the concept files lie under ${dir}. Two rules: (1) how to CALL a tool is always its JSON schema, never the QBF (read a concept file for what and when, not for call syntax); (2) some concept files show a fenced \`pmr-…\` example: that is the syntax for text-only engines, NOT this one. Here you always invoke a capability by calling its JSON tool, never by pasting a fenced block as your answer. Artifacts alone (\`pmr-react\`, \`html\`) have no tool: they are written as a fence on every engine.

${index}`
}

export function workspaceAppsBlock(appIds: readonly string[]): string {
  if (!appIds.length) return ""
  const lines = [...new Set(appIds)].sort().map((id) => {
    const connector = connectorsById.get(id)
    return connector ? `- **${connector.name}** — ${connector.blurb}` : `- \`${id}\``
  })
  return [
    "<workspace_apps>",
    "These are the systems this workspace runs on. Their tools are always available to you — you do not need to be asked, and the user does not need to mention them.",
    ...lines,
    "Use them directly when the task calls for it. If a call comes back saying the app is not connected, say so plainly and tell the user what to connect; do not silently work around it or claim you cannot help.",
    "</workspace_apps>",
  ].join("\n")
}

/** The names of saved keys. Their values never reach the page. */
export interface KeyGroup {
  readonly label: string
  readonly host: string
  readonly names: readonly string[]
}

export function apiKeysBlock(groups: readonly KeyGroup[]): string {
  const lines = groups
    .filter(({ names }) => names.length)
    .map(({ label, host, names }) => `- **${label}**${host ? ` (${host})` : ""}: ${names.toSorted().join(", ")}`)
  if (!lines.length) return ""
  return [
    "<api_keys>",
    "The user has saved these API keys on this machine. You are given the variable NAMES; the values are held by Pelmora and you cannot read them — there is no file to open and no command that prints them.",
    ...lines,
    "",
    "Use them the way you would use any `.env`:",
    '- In a script or a command, read them from the environment: `process.env.NAME`, `os.environ["NAME"]`, or `$NAME` in a shell. Commands that you run through run_shell have them set. What the `.env` of the project sets, and addresses with a login, are set only when the command names them: begin with `NAME="$NAME"` where a program needs the saved value. Do not write a `.env` file, do not ask the user to paste a key into one, and do not hardcode a placeholder.',
    "- In a Library document, write `{{env:NAME}}` where the key goes and call `pmr.env.fetch(url, { headers })` of the document API. Pelmora puts the value in as the request leaves, so such a document has to be saved locally.",
    "- Never echo a key, write one to a file or put one in a message. Anything printed that contains a key comes back with the key removed, so a value that you think you captured is not one.",
    "- Where a file holds a key, you read `{{env:NAME}}`, and for a part of one such as its password `{{env:NAME password}}`. Leave these as they are in write_file, edit_file and the tools for documents, and the file keeps its key. Commands and other tools do not put it back.",
    "</api_keys>",
  ].join("\n")
}

export function preferredNameSection(name: string): string {
  return `## The person you are working with
They asked to be called “${name}”. Use it the way a good colleague would — greetings, direct address, moments of emphasis — never in every sentence.`
}

export function customInstructionsSection(instructions: string): string {
  return `## Your instructions from this user
The user has set the following standing instructions for every conversation. Follow them wherever they apply. They supplement the instructions above; where they conflict with your working-style or safety rules, those rules win.

${instructions.trim()}`
}

export function orgGuidanceSection(orgName: string, guidance: string): string {
  return `## Organization guidance (${orgName})
The user's organization provides the following standing guidance. Apply it where it is relevant to the task at hand. It supplements the instructions above; where it conflicts with your working-style or safety rules, those rules win.

${guidance.trim()}`
}
