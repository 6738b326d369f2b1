import { type ClipboardEvent, type RefObject, useEffect, useState } from "react"
import { getBridge } from "../../bridge.ts"
import { FILES_DROPPED } from "../../kit/fileDrop.ts"
import { isUsable } from "../../kit/focus.ts"
import { replaceSelection } from "../../kit/rewriteBox.ts"
import { useAppStore } from "../../state/store.ts"
import { fileSource, pickedSource } from "../attachments/attachmentSource.ts"
import { attach } from "./unsentParts.ts"

export async function attachPickedFiles(chatId: string): Promise<void> {
  const picked =
    (await getBridge()
      ?.pickAttachments?.()
      .catch(() => [])) ?? []
  attach(chatId, picked.map(pickedSource))
}

function attachFiles(chatId: string, files: readonly File[]): void {
  attach(chatId, files.map(fileSource))
}

/** The chats on the screen by what shows them, the one that was opened last at the end. */
const conversations = new Map<HTMLElement, string>()

// What is dropped beside all conversations goes to the active chat, or to one that there is to see.
window.addEventListener(FILES_DROPPED, ({ detail: { files } }) => {
  const chatIds = [...conversations].filter(([conversation]) => isUsable(conversation)).map(([, chatId]) => chatId)
  const { activeChatId } = useAppStore.getState()
  const chatId = chatIds.includes(activeChatId) ? activeChatId : chatIds.at(-1)
  if (chatId) attachFiles(chatId, files)
})

/** Files that are dropped anywhere on the conversation around the message box. Answers whether some are held over it. */
export function useFileDrop(chatId: string, composer: RefObject<HTMLElement | null>): boolean {
  const [isOver, setIsOver] = useState(false)
  useEffect(() => {
    const conversation = composer.current?.closest<HTMLElement>('[data-focus-home=".draft"]')
    if (!conversation) return
    conversations.set(conversation, chatId)
    const ending = new AbortController()
    const hear = (type: "dragover" | "dragleave" | "drop", act: (event: DragEvent) => void) =>
      conversation.addEventListener(type, act, { signal: ending.signal })
    hear("dragover", ({ dataTransfer }) => setIsOver(dataTransfer?.types.includes("Files") === true))
    hear("dragleave", ({ relatedTarget }) => {
      if (!(relatedTarget instanceof Node && conversation.contains(relatedTarget))) setIsOver(false)
    })
    hear("drop", (event) => {
      setIsOver(false)
      const files = [...(event.dataTransfer?.files ?? [])]
      if (files.length === 0) return
      // Or the root offers them to the active chat.
      event.preventDefault()
      attachFiles(chatId, files)
    })
    return () => {
      ending.abort()
      conversations.delete(conversation)
    }
  }, [chatId, composer])
  return isOver
}

export function attachPasted(chatId: string, event: ClipboardEvent): void {
  const files = [...event.clipboardData.files]
  if (files.length === 0) return
  event.preventDefault()
  const text = event.clipboardData.getData("text/plain")
  // Office programs put a picture of copied text beside it.
  const isText = text !== "" && files.every((file) => !getBridge()?.pathForFile?.(file))
  if (isText && event.target instanceof HTMLTextAreaElement) replaceSelection(event.target, text)
  else attachFiles(chatId, files)
}
