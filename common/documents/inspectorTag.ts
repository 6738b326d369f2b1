import { atBodyEnd } from "./docInject.ts"
import inspector from "./frame/inspector/inspector.ts?script"
import { accentRgbTriple, injectPreviewTheme } from "./previewPages.ts"

export const scriptTag = (name: string, code: string): string => `<script data-pmr="${name}">${code}</script>`

/** Puts the inspector into a document. `accentRgb` is "r, g, b". */
export function instrumentDocHtml(html: string, accentRgb: string): string {
  const code = inspector.replaceAll("%ACCENT%", () => accentRgb)
  return atBodyEnd(html, scriptTag("inspector", code))
}

/** For documents that the page shows by itself. */
export function injectPreviewInspector(html: string, accentHex: string): string {
  return instrumentDocHtml(injectPreviewTheme(html), accentRgbTriple(accentHex))
}
