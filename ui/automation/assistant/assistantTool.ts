import { asText, type JsonRecord, listOf } from "../../../common/json.ts"
import type { ToolSchema } from "../../../common/records/models.ts"
import type { WorkspaceCardData } from "../workspaceCards/workspaceCard.ts"
import { confirmAction, type Question } from "./confirmAction.ts"

export interface AssistantContext {
  readonly chatId: string
  /** Puts a card into the answer, which shows the user what the tool tells the model. */
  readonly showCard: (card: WorkspaceCardData) => void
}

/** Answers what the model learns. Throws the sentence that says why nothing was done. */
export interface AssistantTool {
  readonly schema: ToolSchema
  readonly run: (args: JsonRecord, context: AssistantContext) => JsonRecord | Promise<JsonRecord>
}

/** Goes on only with the user's consent, where the chat's mode asks for it. */
export async function requireConsent(
  { chatId }: AssistantContext,
  kind: "write" | "destructive",
  question: Question,
  refusal = "The user declined.",
): Promise<void> {
  if (!(await confirmAction(chatId, kind, question))) throw new Error(refusal)
}

// ---- arguments, as models write them ----

export const textIn = (args: JsonRecord, name: string): string => asText(args[name]).trim()
export const textsIn = (args: JsonRecord, name: string): readonly string[] =>
  listOf(args[name])
    .map((item) => asText(item).trim())
    .filter(Boolean)

/** A whole number between 1 and `most`; `usual` when none is given. */
export function countIn(args: JsonRecord, name: string, usual: number, most: number): number {
  return Math.min(most, Math.max(1, Math.round(Number(args[name])) || usual))
}

/** The word, when it is one of those that the tool knows; otherwise the refusal is thrown. */
export function oneOf<const Word extends string>(words: readonly Word[], given: string, refusal: string): Word {
  const word = words.find((known) => known === given)
  if (!word) throw new Error(refusal)
  return word
}

// ---- sentences about many things ----

export const quoted = (titles: readonly string[]): string => titles.map((title) => `"${title}"`).join(", ")

const NAMED_TITLES = 8

/** The first of them by name. */
export const quotedSome = (titles: readonly string[]): string =>
  quoted(titles.slice(0, NAMED_TITLES)) + (titles.length > NAMED_TITLES ? ", …" : "")

/** Nothing instead of an empty list, which then is left out of the answer. */
export const unlessEmpty = <Item>(items: readonly Item[]): readonly Item[] | undefined =>
  items.length > 0 ? items : undefined

/** What the references name, each thing once, and the references that name nothing. */
export function resolveAll<Item>(
  references: readonly string[],
  find: (reference: string) => Item | undefined,
): { readonly found: readonly Item[]; readonly missing: readonly string[] } {
  const found = new Set<Item>()
  const missing: string[] = []
  for (const reference of references) {
    const item = find(reference)
    if (item) found.add(item)
    else missing.push(reference)
  }
  return { found: [...found], missing }
}
