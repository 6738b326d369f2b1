/**
 * Where dropped and pasted files lie on the disk. The page asks for a path and wants it at once, but only the host
 * knows it. So such an event is held back until the paths are here, and is then given to the page anew.
 */
export function findPathsOfFiles(askForPaths: (files: readonly File[]) => Promise<(string | null)[]>) {
  const paths = new WeakMap<File, string>()

  async function findPaths(files: readonly File[]): Promise<void> {
    const found = await askForPaths(files).catch(() => [])
    for (const [index, file] of files.entries()) {
      const path = found[index]
      if (path) paths.set(file, path)
    }
  }

  function holdBack(event: DragEvent | ClipboardEvent): void {
    const data = event instanceof DragEvent ? event.dataTransfer : event.clipboardData
    const { target } = event
    if (!event.isTrusted || !target || !data?.files.length) return
    event.preventDefault()
    event.stopImmediatePropagation()
    const copy = copyOf(data)
    void findPaths([...copy.files]).then(() => {
      const isLeftToBrowser = target.dispatchEvent(sameEvent(event, copy))
      // Cells of a table, for one, come as text and as a picture. The browser does nothing about an event of ours.
      const text = copy.getData("text/plain")
      if (isLeftToBrowser && event.type === "paste" && text) document.execCommand("insertText", false, text)
    })
  }

  window.addEventListener("drop", holdBack, true)
  window.addEventListener("paste", holdBack, true)
  return (file: unknown): string | null => (file instanceof File ? (paths.get(file) ?? null) : null)
}

/** The browser empties the original as soon as its event has passed. */
function copyOf(data: DataTransfer): DataTransfer {
  const copy = new DataTransfer()
  for (const type of data.types) if (type !== "Files") copy.setData(type, data.getData(type))
  for (const file of data.files) copy.items.add(file)
  return copy
}

function sameEvent(event: DragEvent | ClipboardEvent, data: DataTransfer): Event {
  const common = { bubbles: true, cancelable: true, composed: true }
  if (event instanceof ClipboardEvent) return new ClipboardEvent("paste", { ...common, clipboardData: data })
  const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event
  const place = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey, view: window }
  return new DragEvent("drop", { ...common, ...place, dataTransfer: data })
}
