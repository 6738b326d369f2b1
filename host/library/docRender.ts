import { readFile } from "node:fs/promises"
import { docShellHtml, escapePreviewHtml, markdownPreviewHtml } from "../../common/documents/previewPages.ts"
import { messageOf } from "../../common/failure.ts"

// Documents as pages of HTML without anything outside of them. Done by a worker, since long ones take their time.

export async function markdownToHtml(file: string, title: string): Promise<string> {
  return markdownPreviewHtml(await readFile(file, "utf8"), title)
}

/** Never fails: what is wrong with the file stands in the page. */
export async function docxToHtml(file: string, title: string): Promise<string> {
  return docShellHtml(title, "pmr-doc-docx", `<main class="pmr-doc-page">${await wordBody(file)}</main>`)
}

async function wordBody(file: string): Promise<string> {
  try {
    const { default: mammoth } = await import("mammoth")
    const { value } = await mammoth.convertToHtml({ path: file })
    return value.trim() ? value : '<p class="pmr-doc-empty">This Word document has no renderable text content.</p>'
  } catch (error) {
    return errorNote(`Could not render this Word document: ${messageOf(error)}`)
  }
}

export const errorNote = (text: string): string => `<p class="pmr-doc-error">${escapePreviewHtml(text)}</p>`
