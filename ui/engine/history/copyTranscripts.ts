import { quietly } from "../../state/quietly.ts"

const copies = new Map<string, Promise<unknown>>()

/** Gives a fork what was exchanged with the model for the answers that it took along, whose ids there are new. */
export function copyTranscripts(fromChatId: string, toChatId: string, newIds: ReadonlyMap<string, string>): void {
  const copy = import("./turnTranscripts.ts").then((store) => store.copyTurnTranscripts(fromChatId, toChatId, newIds))
  copies.set(
    toChatId,
    quietly(copy).finally(() => copies.delete(toChatId)),
  )
}

/** Settles once the chat has all that it was given. A fork may be asked in the moment in which it is made. */
export const transcriptsCopied = (chatId: string): Promise<unknown> | undefined => copies.get(chatId)
