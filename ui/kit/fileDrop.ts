/** Fired on the window when files were dropped where nobody else took them. The message box attaches them. */
export const FILES_DROPPED = "pmr:files-dropped"

declare global {
  interface WindowEventMap {
    [FILES_DROPPED]: CustomEvent<{ readonly files: readonly File[] }>
  }
}

/** The whole page takes files, so that a drop beside a drop zone never replaces the application by the file. */
export function acceptFilesAnywhere(): void {
  window.addEventListener("dragover", (event) => {
    if (carriesFiles(event)) event.preventDefault()
  })
  window.addEventListener("drop", (event) => {
    if (!carriesFiles(event)) return
    const isTaken = event.defaultPrevented
    event.preventDefault()
    const files = [...(event.dataTransfer?.files ?? [])]
    if (!isTaken && files.length > 0) window.dispatchEvent(new CustomEvent(FILES_DROPPED, { detail: { files } }))
  })
}

function carriesFiles(event: DragEvent): boolean {
  return event.dataTransfer?.types.includes("Files") ?? false
}
