import { getBridge } from "../bridge.ts"
import { stopTurn } from "./turnDrivers.ts"

/** Ends for good what runs in a chat that goes away, and drops what the host keeps of its turns. */
export function endChat(chatId: string): void {
  stopTurn(chatId)
  // Nobody waits for it: the chat is gone either way.
  void getBridge()
    ?.chatContext?.drop?.(chatId)
    .catch(() => undefined)
}
