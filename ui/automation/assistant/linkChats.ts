import { countOf } from "../../../common/countOf.ts"
import { asText, type JsonRecord } from "../../../common/json.ts"
import type { Chat } from "../../../common/records/chat.ts"
import { choice, list, text, toolSchema } from "../../../common/tools/schema.ts"
import { useAppStore } from "../../state/store.ts"
import {
  type AssistantTool,
  type AssistantToolContext,
  oneOf,
  quoted,
  requireConsent,
  resolveAll,
  textsIn,
  unlessEmpty,
} from "./assistantTool.ts"
import { resolveChatRef } from "./references.ts"

const ACTIONS = ["link", "unlink"] as const

export const linkChats: AssistantTool = {
  schema: toolSchema(
    "link_chats",
    'Wire chats together so that their agents can consult each other as experts, or cut those links. Linking is SYMMETRIC and the consult is ephemeral: a linked chat answers from its own transcript without anything being added to it. Pass 2+ chats to "link" and every one of them is wired to every other (one cluster, one call). "unlink" with 2+ chats cuts the links BETWEEN them; "unlink" with a single chat cuts all of that chat\'s links. Each side\'s agent is told on its next turn.',
    {
      "action*": choice(ACTIONS, "Wire them together or cut the links."),
      "chats*": list(text(), 'Chat ids or exact titles. Two or more for "link".'),
    },
  ),
  run(args, context) {
    const given = asText(args.action)
    const action = oneOf(ACTIONS, given, `Unknown action "${given}". Use link or unlink.`)
    const { found, missing } = resolveAll(textsIn(args, "chats"), (reference) =>
      resolveChatRef(useAppStore.getState(), reference),
    )
    if (found.length === 0) {
      throw new Error("No matching chats. Pass ids or exact titles from workspace_map or search_conversations.")
    }
    // One that is left of several would lose all its links, or be told that it can't be linked to itself.
    if (found.length === 1 && missing.length > 0) {
      throw new Error(`No chat matches ${quoted(missing)}. Pass ids from workspace_map or search_conversations.`)
    }
    return action === "link" ? link(found, missing, context) : unlink(found, missing, context)
  },
}

type Pair = readonly [Chat, Chat]

const pairsOf = (chats: readonly Chat[]): readonly Pair[] =>
  chats.flatMap((first, index) => chats.slice(index + 1).map((second): Pair => [first, second]))

const isLinked = ([{ linkedChatIds = [] }, { id }]: Pair): boolean => linkedChatIds.includes(id)

async function link(
  chats: readonly Chat[],
  missing: readonly string[],
  context: AssistantToolContext,
): Promise<JsonRecord> {
  if (chats.length < 2) throw new Error("Linking needs at least two chats - a chat cannot be linked to itself.")
  const pairs = pairsOf(chats).filter((pair) => !isLinked(pair))
  if (pairs.length === 0) return { action: "link", linked: 0, note: "Those chats are already linked to each other." }
  const titles = chats.map(({ title }) => title)
  await requireConsent(context, "write", {
    title: "Link chats",
    text: `Wire ${chats.length} chats together so their agents can consult each other: ${quoted(titles)}.`,
    confirmLabel: "Link chats",
  })
  const { linkChats: connect, logEvent } = useAppStore.getState()
  for (const [first, second] of pairs) connect(first.id, second.id)
  logEvent("chats_linked", `Linked ${chats.length} chats: ${titles.slice(0, 3).join(", ")}`)
  context.pushCard({ type: "map" })
  return {
    action: "link",
    chats: titles,
    links_created: pairs.length,
    not_found: unlessEmpty(missing),
    note: "Each of them can now consult the others. The consult is ephemeral - nothing is added to the consulted chat.",
  }
}

async function unlink(
  chats: readonly Chat[],
  missing: readonly string[],
  context: AssistantToolContext,
): Promise<JsonRecord> {
  const all = useAppStore.getState().chats
  const [only] = chats
  const pairs =
    chats.length === 1 && only
      ? (only.linkedChatIds ?? []).flatMap((id): readonly Pair[] => (all[id] ? [[only, all[id]]] : []))
      : pairsOf(chats).filter(isLinked)
  if (pairs.length === 0) {
    return { action: "unlink", unlinked: 0, note: "There were no links to cut between those chats." }
  }
  const named = pairs.map(([first, second]) => `${quoted([first.title])} — ${quoted([second.title])}`)
  await requireConsent(context, "write", {
    title: "Unlink chats",
    text: `Cut ${countOf(pairs.length, "link")}: ${named.join(", ")}.`,
    confirmLabel: "Unlink",
  })
  for (const [first, second] of pairs) useAppStore.getState().unlinkChats(first.id, second.id)
  context.pushCard({ type: "map" })
  return {
    action: "unlink",
    links_cut: pairs.length,
    not_found: unlessEmpty(missing),
    note: "Each side's agent is told on its next turn that the link is gone.",
  }
}
