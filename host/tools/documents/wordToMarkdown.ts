import { openPackage } from "../../office/word/package.ts"
import { htmlToMarkdown } from "../web/pageText.ts"

/** A Word document as Markdown, without its pictures. */
export async function wordToMarkdown(document: Uint8Array): Promise<string> {
  // Of a file that is none, the library would tell what its own reader has missed.
  openPackage(document)
  const { default: mammoth } = await import("mammoth")
  const { value } = await mammoth.convertToHtml(
    { buffer: Buffer.from(document) },
    {
      styleMap: ["p[style-name='Title'] => h1:fresh", "p[style-name='Subtitle'] => h2:fresh"],
      convertImage: mammoth.images.imgElement(async () => ({ src: "" })),
    },
  )
  return htmlToMarkdown(value).markdown
}
