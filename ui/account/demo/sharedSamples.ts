import type { ChatMessage } from "../../../common/records/chat.ts"
import type { SharedChatItem } from "../../../common/records/cloudDocuments.ts"
import { colleagues } from "./people.ts"

export const sampleMemo = `# Series B diligence — open questions

## Revenue

- Why does net retention differ between the deck and the billing export?
- How much of last quarter's growth came from the three largest customers?

## Product

- Which promises on the roadmap are written into contracts?
- What does one more customer cost to host?

## Legal

- Have all early contractors assigned their rights?
- Which agreements end on a change of control?
`

/** The content of the shared chat: a colleague's question and its answer. */
export function sampleChatLog(at: number): string {
  const question = "The deck says 124% net retention, the billing export gives 111%. Which one goes into the memo?"
  const answer =
    "Use **111%**. The deck leaves out customers who cancelled in their first year, and the export counts them. Name both figures in the memo, with that one sentence between them."
  return JSON.stringify([
    logItem({ id: "demo-question", role: "user", createdAt: at, segments: [{ kind: "text", text: question }] }),
    logItem({
      id: "demo-answer",
      role: "assistant",
      createdAt: at + 20_000,
      model: "claude-sonnet-4-6",
      segments: [{ kind: "text", text: answer }],
    }),
  ])
}

function logItem(message: ChatMessage & Pick<SharedChatItem, "role">): SharedChatItem {
  const [{ user_id, name, email }] = colleagues
  const author = { authorId: user_id, authorName: name, authorEmail: email }
  return { id: message.id, role: message.role, ...author, at: message.createdAt, json: JSON.stringify(message) }
}
