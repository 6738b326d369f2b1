import { attachedFilesBlock } from "../../engine/blocks/attachedFiles.ts"
import { contextSegmentBlock } from "../../engine/blocks/contextItem.ts"
import { mentionsBlock } from "../../engine/blocks/mentions.ts"
import { documentEditingPrompt } from "../../engine/prompt/documentEditing.ts"
import { readOnlyMirrorIds } from "../../state/cloud/cloudMirrors.ts"
import { useAppStore } from "../../state/store.ts"
import type { TurnRequest } from "../../state/turnDrivers.ts"

/**
 * What a command-line tool is told: it gets one text, where the built-in engine reads the chat itself. A new
 * session learns of the document that the chat stands beside.
 */
export function commandLinePrompt({ chatId, text, sentWith }: TurnRequest): string {
  if (!sentWith) return text
  const { context = [], attachments, mentions } = sentWith
  const { chats, library } = useAppStore.getState()
  const chat = chats[chatId]
  const document = chat?.claudeSessionId ? undefined : library.find(({ id }) => id === chat?.libraryDocId)
  let prompt = [...context.map(contextSegmentBlock), text].join("\n\n")
  if (attachments?.length) {
    prompt = `${prompt}\n\n${attachedFilesBlock(attachments, { vision: false, hearing: false })}`.trim()
  }
  if (mentions?.length) prompt = `${prompt}\n\n${mentionsBlock(mentions)}`.trim()
  return document ? `${documentEditingPrompt(document, readOnlyMirrorIds.has(document.id))}\n\n${prompt}` : prompt
}
