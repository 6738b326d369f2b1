import type { App } from "../app.ts"

/** With the keyboard, because the notes float until each has found its place, and a press could miss one. */
export async function openNote(app: App, name: string): Promise<void> {
  const note = `[data-note="${name}"]`
  await app.waitFor(note)
  await app.page(`document.querySelector(${JSON.stringify(note)}).focus()`)
  await app.press("Enter")
}
