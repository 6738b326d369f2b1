import type { PromptDescriptor, PromptText, ResourceDescriptor, ResourceText } from "../../common/records/terminals.ts"
import terminalPage from "../../qbf-capabilities/conventions/pmr-terminal-context.md?raw"

/**
 * The prompts and texts that the application has for every command-line agent. The tool server has them built in, so
 * that they are there while the application is closed.
 */
interface BuiltinPrompt {
  readonly name: string
  readonly title: string
  readonly description: string
  readonly argument: { readonly name: string; readonly description: string; readonly required: boolean }
  write(given: string): string
}

const prompts: readonly BuiltinPrompt[] = [
  {
    name: "prime",
    title: "Read what is known",
    description: "Look up in Pelmora's memory what is known about a task, before the work begins.",
    argument: { name: "topic", description: "What the work is about.", required: false },
    write: (topic) => `Before you begin${about(topic)}, find out what is already known.

1. Call \`search_memory\` of the \`pelmora\` server for the subject, and once more for the people, systems and metrics that it involves.
2. Read the notes that matter with \`read_memory\`, and those that they link to.
3. Tell me in a few lines what binds this work: decisions, definitions, preferences. Name the note behind each.

If there is nothing, say so in one sentence. Change no file yet.`,
  },
  {
    name: "remember",
    title: "Keep what was learned",
    description: "Save what this session has taught as notes in Pelmora's memory.",
    argument: { name: "what", description: "What to keep. Without it, whatever lasts.", required: false },
    write: (what) => `Save what will still be true next month in Pelmora's memory${what && `: ${what}`}.

- Look with \`search_memory\` first. Where a note exists, change it with \`update_memory\`.
- One fact or decision a note, short and complete in itself, with its reason and with [[wikilinks]] to related notes.
- Leave out what the code or its history already says, and never save a secret.

Then list the notes that you wrote or changed.`,
  },
  {
    name: "to_library",
    title: "Save to the Library",
    description: "Keep a finished piece of work as a document in Pelmora's Library.",
    argument: { name: "what", description: "A file, or what the document is about.", required: false },
    write: (what) => `Put ${what || "the result of this session"} into Pelmora's Library.

Write it as a document that somebody can read without having been here: what it is about first, then the findings, then what is open. Save it with \`save_document\`, or with \`save_dashboard\` when it is a page with figures to look at. Use a title that will be found again, and tell me that title.`,
  },
  {
    name: "research",
    title: "Research a question",
    description: "Answer a question from memory, files and the web, with sources, and keep the answer.",
    argument: { name: "question", description: "What is to be found out.", required: true },
    write: (question) => `Research this: ${question || "(ask me for the question first)"}

1. Begin with \`search_memory\`: part of the answer may be there.
2. Read the sources themselves, with \`fetch_url\` for pages and \`read_pdf\` or \`convert_document\` for documents. Look for what speaks against your first answer too.
3. Answer in a few paragraphs. Give the source of every claim that carries weight, and say what stays uncertain.
4. Save the answer with \`save_document\`.`,
  },
  {
    name: "ship_check",
    title: "Check before shipping",
    description: "Go through changed work as a critical colleague would, before it is handed over.",
    argument: { name: "scope", description: "Which changes. Without it, all that are not committed.", required: false },
    write: (scope) => `Check ${scope || "the changes that are not committed yet"} before they go out.

1. Read every change, and what calls it. Run the tests and whatever else the project checks itself with.
2. Use \`search_memory\` for decisions and conventions that bind this project, and say where the changes break one.
3. Look for what a user would notice: lost data, wrong results, failures that nobody is told of, secrets in files or logs.

List what must be mended first, with file and line, then what could be better. Do not change anything yet.`,
  },
]

const about = (topic: string) => (topic ? ` with ${topic}` : "")

export const promptDescriptors = (): readonly PromptDescriptor[] =>
  prompts.map(({ name, title, description, argument }) => ({ name, title, description, arguments: [argument] }))

export function buildPrompt(name: string, args: Readonly<Record<string, unknown>> = {}): PromptText | null {
  const prompt = prompts.find((one) => one.name === name)
  if (!prompt) return null
  const given = args[prompt.argument.name]
  return promptText(prompt.description, prompt.write(typeof given === "string" ? given.trim() : ""))
}

export const promptText = (description: string, text: string): PromptText => ({
  description,
  messages: [{ role: "user", content: { type: "text", text } }],
})

export const RESOURCES: readonly ResourceDescriptor[] = [
  {
    uri: "pmr://context/terminal",
    name: "Pelmora in a terminal",
    description: "What an agent in a terminal can use of Pelmora, and when.",
    mimeType: "text/markdown",
  },
]

export function readBuiltinResource(uri: string): ResourceText | null {
  const resource = RESOURCES.find((one) => one.uri === uri)
  if (!resource) return null
  return { uri, mimeType: resource.mimeType, text: terminalPage.replace(/^---\n[\s\S]*?\n---\n/, "").trim() }
}
