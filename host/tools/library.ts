import { localMinute } from "../../common/localIsoTime.ts"
import { number, text, textOrEmpty } from "../../common/tools/schema.ts"
import { withoutSecrets } from "../credentials/hiddenText.ts"
import { DOC_EXT, inferDocKind } from "../library/documentKinds.ts"
import { getLibrary } from "../library/index.ts"
import { saveToLibrary } from "./saveToLibrary.ts"
import { hostTool } from "./tool.ts"

const parameters = {
  "path*": text("The finished file."),
  title: text("Default: the name of the file."),
  description: textOrEmpty(),
  id: text("A document that you saved before, to write over it. Without it, a new one is made."),
  made_from: text("Only to save again after a refusal, which names it."),
}

const SHOWN_AS_CARD =
  "It shows as a card; do not paste it into the chat. Fix everything in `errors` and save again with the same id."

export const saveDocument = hostTool({
  name: "save_document",
  takesKeyReferences: true,
  description: `Save a finished file from the working folder to the user's Library. In Markdown, a backslash ends a line for certain. ${SHOWN_AS_CARD}`,
  parameters,
  async run(args, context) {
    const kind = inferDocKind(args.path)
    if (!kind) throw new Error(`save_document takes ${new Intl.ListFormat("en").format(Object.values(DOC_EXT))} files.`)
    const { entry, ...rest } = await saveToLibrary(args, kind, context)
    return JSON.stringify({ ok: true, id: entry.id, title: entry.title, kind: entry.kind, bytes: entry.bytes, ...rest })
  },
})

export const saveDashboard = hostTool({
  name: "save_dashboard",
  takesKeyReferences: true,
  description: `Save a finished, self-contained HTML document from the working folder to the user's Library. ${SHOWN_AS_CARD}`,
  parameters,
  async run(args, context) {
    if (inferDocKind(args.path) !== "html") throw new Error("save_dashboard takes .html files.")
    const { entry, ...rest } = await saveToLibrary(args, "html", context)
    return JSON.stringify({ ok: true, id: entry.id, title: entry.title, bytes: entry.bytes, ...rest })
  },
})

export const listLibrary = hostTool({
  name: "list_library",
  description: "List the user's Library on this computer. cloud_list has what is in the cloud.",
  parameters: {},
  anywhere: true,
  // Only the words: by the path, a document is opened.
  answersUnscrubbed: true,
  async run(_args, { secrets }) {
    const { store } = getLibrary()
    const shown = (words: string) => withoutSecrets(words, secrets())
    const documents = store.list().map((entry) => {
      const { id, title, description, kind, bytes, createdAt, updatedAt = createdAt } = entry
      const words = { title: shown(title), description: shown(description) }
      return { id, ...words, kind, bytes, changed: localMinute(updatedAt), path: store.fileOf(entry) }
    })
    return JSON.stringify({ ok: true, count: documents.length, documents })
  },
})

const INSTALL_HINT = "Ask the user to install the video tools from the card on the document"

export const createVideo = hostTool({
  name: "create_video",
  description: "Start a video document and its project.",
  parameters: {
    "title*": text(),
    description: textOrEmpty(),
    seconds: number("Default 6."),
    fps: number("1 to 120. Default 30."),
    width: number("Default 1920."),
    height: number("Default 1080."),
  },
  answersUnscrubbed: true,
  async run({ title, description, seconds = 6, fps, width, height }, { meta }) {
    const { store, videos } = getLibrary()
    const rate = Math.min(120, Math.max(1, Math.round(fps || 30)))
    const durationInFrames = Math.max(1, Math.round((seconds > 0 ? seconds : 6) * rate))
    // The empty film is a place for the first one that is rendered.
    const { id } = await store.saveDocumentToLibrary({ kind: "video", title, description, sourceChatId: meta.chatId })
    try {
      const size = { width: evenPixels(width), height: evenPixels(height) }
      const project = await videos.projects.scaffoldProject(id, { title, fps: rate, durationInFrames, ...size })
      const ready = (await videos.toolchain.toolchainStatus()).installed
      const tools = ready
        ? ""
        : ` Rendering is not set up on this computer. ${INSTALL_HINT}; never install them yourself.`
      const note = `The film in src/Video.tsx is a placeholder. Replace it before the first render.${tools}`
      return JSON.stringify({ ok: true, id, title, ...project, ready, note })
    } catch (error) {
      await store.delete(id)
      throw error
    }
  },
})

/** The film's format has no odd sizes. */
const evenPixels = (size: number | undefined): number | undefined =>
  size && size > 0 ? Math.min(7680, Math.max(2, Math.round(size / 2) * 2)) : undefined

export const renderVideo = hostTool({
  name: "render_video",
  description: "Render a video document; this takes minutes.",
  parameters: { "id*": text() },
  answersUnscrubbed: true,
  async run({ id }, { stop }) {
    const result = await getLibrary().videos.renderVideoDoc(id, stop)
    if (result.ok) return JSON.stringify(result)
    throw new Error(`${result.error} ${result.needsToolchain ? INSTALL_HINT : "Fix the source and render again"}.`)
  },
})
