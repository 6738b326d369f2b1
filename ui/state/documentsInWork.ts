import { getBridge } from "../bridge.ts"
import type { AppStore } from "./store.ts"

/** By chats that answer: the documents that they work on, each with the way to tell the host that the answer has ended. */
const inWork = new Map<string, Map<string, () => void>>()

/** All that the chat changes in the document until its answer ends makes one restore point. */
export function noteInWork(docId: string, chatId: string): void {
  const documents = inWork.get(chatId)
  if (!documents || documents.has(docId)) return
  const end = getBridge()?.library?.duringAnswer?.(docId, () => {})
  if (end) documents.set(docId, end)
}

/** The chat beside a document works on it from the start, also by commands that don't name it. */
export function followAnswers({ streaming, chats }: AppStore, before: Pick<AppStore, "streaming">): void {
  if (streaming === before.streaming) return
  for (const [chatId, documents] of inWork) {
    if (streaming[chatId]) continue
    for (const end of documents.values()) end()
    inWork.delete(chatId)
  }
  for (const [chatId, isAnswering] of Object.entries(streaming)) {
    if (!isAnswering || inWork.has(chatId)) continue
    inWork.set(chatId, new Map())
    const docId = chats[chatId]?.libraryDocId
    if (docId) noteInWork(docId, chatId)
  }
}
