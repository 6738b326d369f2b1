/**
 * Runs in the application's page and in every frame below it, before their own scripts. All of them get the keys, menus
 * and addresses of a desktop application; only the page itself gets the way to the host.
 */
import { buildBridge } from "../../../common/bridge/buildBridge.ts"
import { PAGE_ORIGIN } from "../address.ts"
import { OWN, RECEIVE_FUNCTION, type ScriptSettings, SEND_BINDING, SETTINGS_GLOBAL } from "../bridge/messages.ts"
import { limitContextMenu } from "./contextMenu.ts"
import { findPathsOfFiles } from "./droppedFiles.ts"
import { keepKeyboardFromFrames } from "./keepKeyboard.ts"
import { handleKeys } from "./keys.ts"
import { sendLinksOutside } from "./links.ts"
import { translatePrivateSources } from "./privateSources.ts"
import { createSender } from "./sender.ts"
import { createWire } from "./wire.ts"

const sendText = takeGlobal(SEND_BINDING) as ((text: string) => void) | undefined
const settings = takeGlobal(SETTINGS_GLOBAL) as ScriptSettings
const { platform, development, facts } = settings

translatePrivateSources()
limitContextMenu()
const isPage = window === top && document.URL.startsWith(`${PAGE_ORIGIN}/`)
if (isPage && sendText && facts) connectToHost(sendText, facts)
else handleKeys(platform, development)

function connectToHost(sendText: (text: string) => void, facts: Readonly<Record<string, unknown>>): void {
  const sender = createSender(sendText)
  // Before the page's own listeners, which send what is not saved yet.
  for (const event of ["closing", "pagehide"]) window.addEventListener(event, sender.sendAll, true)
  const { wire, receive } = createWire(sender)
  const heldFiles = new Map<string, readonly File[]>()

  const pathForFile = findPathsOfFiles(async (files) => {
    const key = crypto.randomUUID()
    heldFiles.set(key, files)
    try {
      return (await wire.request(OWN.filePaths, key, files.length)) as (string | null)[]
    } finally {
      heldFiles.delete(key)
    }
  })
  // The host looks at the files themselves, which no message can carry.
  const heldFile = (key: string, index: number) => heldFiles.get(key)?.[index]
  Object.defineProperty(window, RECEIVE_FUNCTION, { value: Object.assign(receive, { heldFile }) })

  handleKeys(platform, development, (skipCache) => wire.send(OWN.reload, skipCache))
  keepKeyboardFromFrames()
  sendLinksOutside((address) => wire.send(OWN.openOutside, address))
  window.addEventListener("resize", () => wire.send(OWN.resized))

  const fact = (name: string) => facts[name]
  const bridge = buildBridge({ ...wire, fact, pathForFile }, fact("members") as string[])
  Object.defineProperty(window, "pmr", { value: bridge, enumerable: true })
}

function takeGlobal(name: string): unknown {
  const value: unknown = Reflect.get(window, name)
  Reflect.deleteProperty(window, name)
  return value
}
