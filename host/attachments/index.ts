/** Files that the user gives to a chat: the dialogs that choose them and their content for the page. */
import type { Host } from "../host.ts"
import { pickAttachments, readImageDataUrl, readMediaDataUrl, savePastedImage } from "./attachments.ts"

export function register(host: Host): void {
  host.handle("pickFolder", () => host.shell.dialogs.openFolder().catch(() => null))
  host.handle("pickAttachments", () => pickAttachments(host))
  host.handle("readImageDataUrl", (path) => readImageDataUrl(host, path))
  host.handle("readMediaDataUrl", readMediaDataUrl)
  host.handle("savePastedImage", (base64, ext) => savePastedImage(host, base64, ext))
}
