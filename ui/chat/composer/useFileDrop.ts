import { type ClipboardEvent, type DragEvent, useEffect, useMemo, useState } from "react"
import { getBridge } from "../../bridge.ts"
import { FILES_DROPPED } from "../../kit/fileDrop.ts"
import { replaceSelection } from "../../kit/rewriteBox.ts"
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

/** Files that are dropped on the message box, pasted into it, or dropped anywhere on the page. */
export function useFileDrop(chatId: string) {
  const [isOver, setIsOver] = useState(false)

  useEffect(() => {
    const take = ({ detail }: CustomEvent<{ readonly files: readonly File[] }>) => attachFiles(chatId, detail.files)
    window.addEventListener(FILES_DROPPED, take)
    return () => window.removeEventListener(FILES_DROPPED, take)
  }, [chatId])

  const handlers = useMemo(
    () => ({
      onDragOver(event: DragEvent) {
        if (event.dataTransfer.types.includes("Files")) setIsOver(true)
      },
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setIsOver(false)
      },
      onDrop(event: DragEvent) {
        setIsOver(false)
        const files = [...event.dataTransfer.files]
        if (files.length === 0) return
        // Or the root offers them to every message box.
        event.preventDefault()
        attachFiles(chatId, files)
      },
      onPaste(event: ClipboardEvent) {
        const files = [...event.clipboardData.files]
        if (files.length === 0) return
        event.preventDefault()
        const text = event.clipboardData.getData("text/plain")
        // Office programs put a picture of copied text beside it.
        const isText = text !== "" && files.every((file) => !getBridge()?.pathForFile?.(file))
        if (isText && event.target instanceof HTMLTextAreaElement) replaceSelection(event.target, text)
        else attachFiles(chatId, files)
      },
    }),
    [chatId],
  )
  return { isOver, handlers }
}
