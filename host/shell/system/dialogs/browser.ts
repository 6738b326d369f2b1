import os from "node:os"
import path from "node:path"
import { isFolder } from "../../../files/answering.ts"
import type { Session } from "../../protocol/connection.ts"
import { evaluate } from "../../protocol/evaluate.ts"
import type { Dialogs } from "../../shell.ts"

/** The browser's own dialogs, for computers without a program that shows the system's. They choose their own titles. */
export function browserDialogs(page: Session): Dialogs {
  return {
    async openFiles({ multiple = false, filters = [] }) {
      const extensions = filters.flatMap((filter) => filter.extensions)
      const accept =
        extensions.includes("*") || extensions.includes("") ? "" : extensions.map((name) => `.${name}`).join()
      const { result } = await page.send("Runtime.evaluate", {
        expression: `(${chooseFiles})(${JSON.stringify({ multiple, accept })})`,
        awaitPromise: true,
        userGesture: true,
      })
      const { objectId } = result
      if (!objectId) return []
      const { result: properties } = await page.send("Runtime.getProperties", { objectId, ownProperties: true })
      const files = properties.flatMap(({ name, value }) =>
        /^\d+$/.test(name) && value?.objectId ? [value.objectId] : [],
      )
      const infos = await Promise.all(files.map((id) => page.send("DOM.getFileInfo", { objectId: id })))
      return infos.map((info) => info.path)
    },
    async openFolder({ title = "" } = {}) {
      let [words, typed] = [title, ""]
      for (;;) {
        const question = JSON.stringify([`${words}\n\nThe folder's path:`, typed])
        const answer = await evaluate(page, `prompt(...${question})`)
        if (typeof answer !== "string" || !answer.trim()) return null
        typed = answer.trim()
        const folder = typed.replace(/^~(?=$|[\\/])/, () => os.homedir())
        if (path.isAbsolute(folder) && (await isFolder(folder).catch(() => false))) return folder
        words = `There is no folder “${typed}”.`
      }
    },
    async saveFile({ name }) {
      return saveByDownload(page, name)
    },
  }
}

/** Runs in the page. */
const chooseFiles = `({ multiple, accept }) => new Promise((resolve) => {
  const input = Object.assign(document.createElement("input"), { type: "file", multiple, accept })
  input.addEventListener("change", () => resolve([...input.files]))
  input.addEventListener("cancel", () => resolve(null))
  input.click()
})`

/** An empty download makes the browser ask for a place; the real content is written there later. */
async function saveByDownload(page: Session, name: string): Promise<string | null> {
  await page.send("Browser.setDownloadBehavior", { behavior: "default", eventsEnabled: true })
  const place = new Promise<string | null>((resolve) => {
    const stop = page.on("Browser.downloadProgress", ({ state, filePath }) => {
      if (state === "inProgress") return
      stop()
      resolve(state === "completed" ? (filePath ?? null) : null)
    })
  })
  await evaluate(page, `(${downloadNothing})(${JSON.stringify(name)})`)
  return place
}

const downloadNothing = `(name) => {
  const href = URL.createObjectURL(new Blob([" "]))
  Object.assign(document.createElement("a"), { href, download: name }).click()
  setTimeout(() => URL.revokeObjectURL(href), 60_000)
}`
