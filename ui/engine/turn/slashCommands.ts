import type { Chat } from "../../../common/records/chat.ts"
import { findModel } from "../../models/modelRows.ts"
import { answeringModel } from "../../models/standIns.ts"
import { changeChat } from "../../state/changes.ts"
import { useAppStore } from "../../state/store.ts"
import type { Turn } from "../../state/turnDrivers.ts"
import { compactHistory } from "../compaction/compactHistory.ts"
import { compactionSegment } from "../compaction/contextCheck.ts"
import { type SlashCommand, withoutCommands } from "../history/contextCommands.ts"
import type { Reply } from "./reply.ts"
import { offeredEffort } from "./turnModel.ts"

/** Answers a command without a model, except that `/compact` has one write the summary. */
export async function answerSlashCommand(command: SlashCommand, chat: Chat, reply: Reply, turn: Turn): Promise<void> {
  const say = (text: string) => reply.addSegment({ kind: "text", text })
  switch (command) {
    case "/compact": {
      const slug = findModel(chat.model, useAppStore.getState())?.orSlug ?? chat.model
      const folded = await compactHistory(chat.id, slug, turn)
      if (turn.isStopped()) return
      if (folded) reply.addSegment(compactionSegment(folded, false))
      else say("Nothing to compact yet — the conversation is still short.")
      return
    }
    case "/clear":
      useAppStore.setState((state) =>
        changeChat(state, chat.id, ({ messages }) => ({
          // Not to the end: after a stop the user's next message may stand there already.
          compaction: {
            summary: "",
            through: messages.findIndex(({ id }) => id === reply.messageId) + 1,
            at: Date.now(),
          },
          claudeStats: undefined,
          ctxWarned: 0,
          todos: undefined,
        })),
      )
      return say("Context cleared — the next message starts a fresh conversation. This transcript stays.")
    case "/context":
      return showStats("Context")
    case "/usage":
      return showStats("Usage")
    case "/cost":
      return showStats("Cost")
  }

  function showStats(title: string): void {
    const { claudeStats: stats, model, effort } = chat
    if (!stats) {
      const isNew = withoutCommands(chat.messages.slice(chat.compaction?.through)).length === 0
      say(
        isNew
          ? "No Pelmora turns in this chat yet — send a message first."
          : "The provider of this chat's model reports no usage, so there are no figures to show.",
      )
      return
    }
    const state = useAppStore.getState()
    const row = answeringModel(model, state)
    const level = offeredEffort(effort, row, state.orAllModels)
    reply.addSegment({
      kind: "stats",
      title,
      engine: "Pelmora",
      stats,
      model: row?.name ?? model,
      ...(level && { effort: level }),
    })
  }
}
