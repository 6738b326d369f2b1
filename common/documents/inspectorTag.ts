import { atBodyEnd } from "./documentTags.ts"
import inspector from "./frame/inspector/inspector.ts?script"
import { accentRgbTriple, injectPreviewTheme } from "./previewPages.ts"

export const scriptTag = (name: string, code: string): string => `<script data-pmr="${name}">${code}</script>`

/** `accentRgb` is "r, g, b". */
export const inspectorTag = (accentRgb: string): string =>
  scriptTag(
    "inspector",
    inspector.replaceAll("%ACCENT%", () => accentRgb),
  )

/** For documents that the page shows by itself. */
export function injectPreviewInspector(html: string, accentHex: string): string {
  return atBodyEnd(injectPreviewTheme(html), inspectorTag(accentRgbTriple(accentHex)))
}
