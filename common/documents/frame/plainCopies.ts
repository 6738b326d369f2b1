import { keepListening } from "./keepListening.ts"
import { copySelection } from "./selectedText.ts"

/** A document with a look of its own is copied with that. */
function copy(event: ClipboardEvent): void {
  if (document.querySelector("body > .pmr-doc-page")) copySelection(event)
}

keepListening(() => window.addEventListener("copy", copy))
