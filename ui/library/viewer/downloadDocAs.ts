const RELEASE_AFTER_MS = 10_000

/** Saves a document's text as a file. Fails when it cannot become a Word document. */
export async function downloadDocAs(
  title: string,
  kind: string,
  text: string | null,
  format: "source" | "docx",
): Promise<void> {
  if (!text) return
  const name = safeDownloadName(title)
  if (format === "docx") {
    const { markdownToDocxBlob } = await import("./markdownToDocx.ts")
    downloadBlob(await markdownToDocxBlob(text, title), `${name}.docx`)
  } else if (kind === "markdown") {
    downloadBlob(new Blob([text], { type: "text/markdown;charset=utf-8" }), `${name}.md`)
  } else {
    downloadBlob(new Blob([text], { type: "text/html;charset=utf-8" }), `${name}.html`)
  }
}

function safeDownloadName(title: string): string {
  const name = (title || "document")
    .replace(/[\\/:*?"<>|]+/g, "-")
    .replace(/\s+/g, " ")
    .trim()
  return name.slice(0, 120) || "document"
}

function downloadBlob(content: Blob, name: string): void {
  const link = document.createElement("a")
  link.href = URL.createObjectURL(content)
  link.download = name
  document.body.append(link)
  link.click()
  link.remove()
  setTimeout(() => URL.revokeObjectURL(link.href), RELEASE_AFTER_MS)
}
