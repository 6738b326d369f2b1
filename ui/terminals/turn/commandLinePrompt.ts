import type { SendOptions } from "../../../common/records/chat.ts"
import type { LibraryEntry } from "../../../common/records/library.ts"
import { attachedFilesBlock } from "../../engine/blocks/attachedFiles.ts"
import { contextSegmentBlock } from "../../engine/blocks/contextItem.ts"
import { mentionsBlock } from "../../engine/blocks/mentions.ts"
import { documentEditingPrompt } from "../../engine/prompt/documentEditing.ts"

/**
 * What a command-line tool is told: it gets one text, where the built-in engine reads the chat itself. A new
 * session learns of the document that the chat stands beside.
 */
export function commandLinePrompt(
  text: string,
  { context = [], attachments, mentions }: SendOptions,
  document: LibraryEntry | undefined,
): string {
  let prompt = [...context.map(contextSegmentBlock), text].join("\n\n")
  if (attachments?.length) {
    prompt = `${prompt}\n\n${attachedFilesBlock(attachments, { vision: false, hearing: false })}`.trim()
  }
  if (mentions?.length) prompt = `${prompt}\n\n${mentionsBlock(mentions)}`.trim()
  return document ? `${documentEditingPrompt(document)}\n\n${prompt}` : prompt
}
