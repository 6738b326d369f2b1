import { asText, type JsonRecord, listOf } from "../../../common/json.ts"
import { EFFORT_VALUES, type ToolSchema } from "../../../common/records/models.ts"
import type { PermissionMode } from "../../../common/records/tools.ts"
import { inOneLine } from "../../../common/tools/visibleText.ts"
import { cliEnginesAvailable, isCliEngineEnabled } from "../../models/engines.ts"
import { menuModels } from "../../models/modelGroups.ts"
import { isSameModel, standInFor } from "../../models/standIns.ts"
import type { WorkspaceState } from "../../state/workspaceState.ts"
import { ENGINE_VALUES } from "../routines/routineToolSchemas.ts"
import type { WorkspaceCardData } from "../workspaceCards/workspaceCard.ts"
import type { PanelTarget } from "./panelTargets.ts"
import { type ModelState, resolveModelRef } from "./references.ts"

export interface AssistantToolContext {
  /** The chat whose agent calls, and its mode. */
  readonly chatId: string
  readonly permissionMode: PermissionMode
  /** Asks the user, whatever the mode. */
  readonly requestConfirm: (request: ConfirmRequest) => Promise<boolean>
  /** Puts a card into the answer, which shows the user what the tool tells the model. */
  readonly pushCard: (card: WorkspaceCardData) => void
  /** Whether the user has stopped the turn, for a tool that waits. */
  readonly isStopped: () => boolean
}

/** Answers what the model learns. Throws the sentence that says why nothing was done. */
export interface AssistantTool {
  readonly schema: ToolSchema
  readonly run: (args: JsonRecord, context: AssistantToolContext) => JsonRecord | Promise<JsonRecord>
}

// ---- questions ----

export interface ConfirmRequest {
  readonly title: string
  readonly text: string
  readonly targets?: readonly PanelTarget[]
  readonly confirmLabel?: string
  /** It deletes something. */
  readonly danger?: boolean
}

type ActionKind = "write" | "destructive"

/** What cannot be undone asks in every mode but full access; other changes only where the user confirms each. */
function needsWorkspaceConfirm(mode: PermissionMode, kind: ActionKind): boolean {
  if (mode === "bypass") return false
  return kind === "destructive" || mode === "review" || mode === "readonly"
}

/** True when the user agrees or need not be asked. */
export async function confirmIfNeeded(
  { permissionMode, requestConfirm }: AssistantToolContext,
  kind: ActionKind,
  request: ConfirmRequest,
): Promise<boolean> {
  return !needsWorkspaceConfirm(permissionMode, kind) || requestConfirm(request)
}

/** Goes on only with the user's consent, where the chat's mode asks for it. */
export async function requireConsent(
  context: AssistantToolContext,
  kind: ActionKind,
  request: ConfirmRequest,
  refusal = "The user declined.",
): Promise<void> {
  if (!(await confirmIfNeeded(context, kind, request))) throw new Error(refusal)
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

export const effortNamed = (given: string) =>
  oneOf(EFFORT_VALUES, given, `Unknown effort "${given}". Use one of ${EFFORT_VALUES.join(", ")}.`)

const NAMED_MODELS = 12

/** For the Assistant, which also has a tool for them. */
export const WAY_TO_MODELS = "Call list_models for valid ids."

interface ModelNaming {
  /** What the changed thing has now. Some models fill in all fields, also with what is there. */
  readonly there?: readonly (string | undefined)[]
  /** For one that doesn't know the name. */
  readonly way?: string
}

/**
 * A name or id means the menu's row that is this model. One without a row stays where it is already, and is refused
 * elsewhere: another would answer in its place, and the user would be told of a model that they don't get.
 */
export function modelNamed(
  given: string,
  state: ModelState,
  { there = [], way = "Call list_routines with options=true for the model ids." }: ModelNaming = {},
): string {
  const model =
    there.find((id) => id === given) ?? resolveModelRef(state, given) ?? resolveModelRef(state, given.toLowerCase())
  if (!model) throw new Error(`Unknown model "${given}". ${way}`)
  const answering = standInFor(model, state)
  if (!answering) return model
  const rows = menuModels(state)
  const own = [answering, ...rows].find((row) => isSameModel(model, row, state))
  if (own) return own.id
  if (there.includes(model)) return model
  const named = rows.slice(0, NAMED_MODELS).map(({ id, name }) => `${name} (${id})`)
  const more = rows.length > NAMED_MODELS ? `, and ${rows.length - NAMED_MODELS} more. ${way}` : "."
  throw new Error(
    `The user has no key that runs "${given}": ${answering.name} would answer in its place. Models that do answer: ${named.join(", ")}${more}`,
  )
}

/** One that is switched off is refused: the store would pass over it, and the model would report a change. */
export function engineNamed(given: string, { account }: Pick<WorkspaceState, "account">) {
  const engine = oneOf(ENGINE_VALUES, given, `Unknown engine "${given}". Use pmr, claude, codex, or grok.`)
  if (engine !== "pmr" && !(isCliEngineEnabled(engine) && cliEnginesAvailable(account))) {
    throw new Error(`The engine "${engine}" is not available here. Use pmr.`)
  }
  return engine
}

// ---- sentences about many things ----

export const quoted = (titles: readonly string[]): string => titles.map((title) => `"${inOneLine(title)}"`).join(", ")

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

/** Why something is not deleted that the user is writing in. */
export const unsavedEdits = (name: string): string =>
  `“${name}” was not deleted: the user has unsaved edits in it. Ask them to save or discard those first.`
