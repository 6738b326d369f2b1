import { isDocKind, isPageKind, isTextKind, type PageKind, type TextKind } from "../fileKinds.ts"
import { markdownToLineTaggedHtml } from "../markdown/markdownToLineTaggedHtml.ts"
import type { DocKind } from "../records/library.ts"
import { isMostlyRightToLeft, isRightToLeft } from "../textDirection.ts"
import { atBodyEnd } from "./docInject.ts"
import { DOC_PREVIEW_CSS, DOC_SCROLLBAR_CSS } from "./documentStyles.ts"

// Documents as whole HTML pages, with the same markup that the host serves for them.

const SIGNS: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" }

export function escapePreviewHtml(value: unknown): string {
  return String(value ?? "").replace(/[&<>"]/g, (sign) => SIGNS[sign]!)
}

export function docShellHtml(title: string | null | undefined, bodyClass: string, bodyHtml: string): string {
  const head =
    '<meta charset="utf-8"><meta name="viewport" content="width=device-width,initial-scale=1">' +
    `<title>${escapePreviewHtml(title || "Document")}</title><style>${DOC_PREVIEW_CSS}</style>`
  return `<!doctype html><html lang="en"><head>${head}</head><body class="${bodyClass}">${bodyHtml}</body></html>`
}

export function markdownPreviewHtml(markdown: string, title?: string): string {
  return docShellHtml(title, "pmr-doc-md", docPage(markdownToLineTaggedHtml(markdown)))
}

export function notePageHtml(title: string | undefined, note: string): string {
  return docShellHtml(title, "pmr-doc-md", docPage(`<p class="pmr-doc-note">${escapePreviewHtml(note)}</p>`))
}

const TAG = /<[^<>]*>/g
const CODE = /<pre[^<]*(?:<(?!\/?pre)[^<]*)*/g
const PARAGRAPH = /<p( [^<>]*)?>([^<]*(?:<(?!\/?p[ >])[^<]*)*)/g

/** A text in Hebrew, Arabic and the like has its lists and tables on the right; a foreign paragraph runs its own way. */
export function docPage(html: string): string {
  if (!isMostlyRightToLeft(html.replace(CODE, "").replace(TAG, " "))) return `<main class="pmr-doc-page">${html}</main>`
  const paragraphs = html.replace(PARAGRAPH, (paragraph, attributes = "", text: string) =>
    isRightToLeft(text.replace(TAG, ""), true) ? paragraph : `<p${attributes} dir="ltr">${text}`,
  )
  return `<main class="pmr-doc-page" dir="rtl">${paragraphs}</main>`
}

const kindWords: Readonly<Record<Exclude<DocKind, TextKind>, string>> = { pdf: "PDF", docx: "Word", video: "Video" }

/** Stands for a document whose pages only the application can draw. `openable`: this one can. */
export function docPlaceholderHtml(kind: string, title?: string, { openable = false } = {}): string {
  const word = isDocKind(kind) && !isTextKind(kind) ? kindWords[kind] : "This"
  return notePageHtml(
    title,
    openable ? `${word} document — open it to read it.` : `${word} documents open in the Pelmora desktop app.`,
  )
}

/** The page of a document whose content is at hand; null while it is not. */
export function previewHtml(kind: string, content: string | null | undefined, title?: string): string | null {
  if (isDocKind(kind) && !isTextKind(kind)) return docPlaceholderHtml(kind, title)
  if (content === null || content === undefined) return null
  return isTextKind(kind) ? textPage(kind, content, title) : content
}

/** The one place that says how a text becomes a page. */
const textPages: Readonly<Record<Exclude<TextKind, PageKind>, (content: string, title?: string) => string>> = {
  markdown: markdownPreviewHtml,
}

export const textPage = (kind: TextKind, content: string, title?: string): string =>
  isPageKind(kind) ? content : textPages[kind](content, title)

export function injectPreviewTheme(html: string): string {
  return atBodyEnd(html, `<style data-pmr="doc-theme">${DOC_SCROLLBAR_CSS}</style>`)
}

/** "#7AA2F7" as "122, 162, 247", the form in which documents take the accent. */
export function accentRgbTriple(hex: string): string {
  const digits = hex.replace("#", "")
  const channels = [0, 2, 4].map((start) => Number.parseInt(digits.slice(start, start + 2), 16))
  return channels.some(Number.isNaN) ? "106, 212, 163" : channels.join(", ")
}
