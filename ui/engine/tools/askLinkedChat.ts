import { textOf } from "../../../common/json.ts"
import { text, toolSchema } from "../../../common/tools/schema.ts"
import { linkedChatsApart } from "../../state/links.ts"
import { useAppStore } from "../../state/store.ts"
import type { LinkedChat } from "../fences/linkedChats.ts"
import { consultLinkedChat } from "../turn/consultLinkedChat.ts"
import type { PageTool } from "./pageTool.ts"

export const ASK_LINKED_CHAT_TOOL = toolSchema(
  "ask_linked_chat",
  "Ask one of the chats that the user linked to this one. Each linked chat has its own full conversation and may know things that this chat does not. It reasons over its own transcript, read-only, and returns an answer; your question is not added to its visible history. Ask one focused question when a linked chat's context is relevant. Returns {ok:true, answer} or {ok:false, error}.",
  {
    "chat*": text(
      'Which linked chat to ask - its exact title or id from the "Linked chats" list in your instructions.',
    ),
    "question*": text("A single, self-contained question (the linked chat sees only this, plus its own conversation)."),
  },
)

export const askLinkedChat: PageTool = {
  schemas: [ASK_LINKED_CHAT_TOOL],
  async run(_name, args, { chatId, run }) {
    const state = useAppStore.getState()
    const chat = state.chats[chatId]
    const linked = chat ? linkedChatsApart(chat, state) : []
    const found = resolveLinkedChat(linked, textOf(args.chat))
    const answer = (fields: { readonly ok: boolean; readonly [field: string]: unknown }) => ({
      ok: fields.ok,
      result: JSON.stringify(fields),
    })
    if (!found) {
      const titles = linked.map(({ id, title }) => `${title} (id ${id})`).join(", ") || "(none)"
      return answer({ ok: false, error: `No linked chat matches "${textOf(args.chat)}". Linked: ${titles}` })
    }
    const question = textOf(args.question).trim()
    if (!question) return answer({ ok: false, error: "question is required." })
    const outcome = await consultLinkedChat(run.turn, found.id, question)
    return answer({ ok: outcome.ok, chat: found.title, answer: outcome.answer, error: outcome.error })
  },
}

/** By id, by title, or by the beginning of a title that only one has. */
export function resolveLinkedChat(chats: readonly LinkedChat[], wanted: string): LinkedChat | undefined {
  const name = wanted.trim()
  if (!name) return undefined
  const only = (matches: readonly LinkedChat[]) => (matches.length === 1 ? matches[0] : undefined)
  const title = (chat: LinkedChat) => chat.title.toLowerCase()
  return (
    chats.find(({ id }) => id === name) ??
    only(chats.filter((chat) => title(chat) === name.toLowerCase())) ??
    only(chats.filter((chat) => title(chat).startsWith(name.toLowerCase())))
  )
}
