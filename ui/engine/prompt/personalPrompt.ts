import { joinSections } from "./systemPrompt.ts"

interface PersonalModel {
  readonly name: string
  readonly instructions: string
  readonly family: string
  /** The specialty that the chat is about. */
  readonly focus?: string | undefined
}

/** The whole prompt of a model that the user has trained: it brings its own manner. */
export function personalModelPrompt({ name, instructions, family, focus }: PersonalModel): string {
  return joinSections([
    family === "vrel-2"
      ? `You are ${name}, the user's personal model. You have learned from the user's own documents and conversations. Answer in their familiar voice — concise, concrete, and helpful. Think briefly and in terse shorthand before answering; keep the answer itself polished.`
      : `The following is a conversation with ${name}, the user's personal writing model. It has learned from the user's own documents and conversations, and it drafts and answers in that familiar voice — concise, concrete, and helpful.`,
    instructions.trim(),
    focus && `This conversation is focused on the "${focus}" specialty — use its terminology and conventions.`,
  ])
}
