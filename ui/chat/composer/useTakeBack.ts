import { type RefObject, useCallback } from "react"
import type { QueuedMessage } from "../../../common/records/chat.ts"
import { rewriteBox } from "../../kit/rewriteBox.ts"
import { useAppStore } from "../../state/store.ts"
import { putBack } from "./unsentParts.ts"

/** Puts a waiting message back into the message box, with all that belongs to it, before what is there. */
export function useTakeBack(chatId: string, box: RefObject<HTMLTextAreaElement | null>) {
  return useCallback(
    ({ text, opts = {} }: QueuedMessage) => {
      putBack(chatId, opts)
      const quote = opts.context?.find((item) => item.quote)
      if (quote) useAppStore.getState().setReplyQuote(chatId, quote.text)
      if (box.current) rewriteBox(box.current, [text, box.current.value].filter(Boolean).join("\n"))
    },
    [chatId, box],
  )
}
