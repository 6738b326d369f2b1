/**
 * Videos of the Library: each is a film and the project that draws it. The user installs the toolchain once
 * (toolchain.ts); a program of its own then renders (renderVideo.ts), and the film takes the place of the one before.
 */
import { mkdtemp, rm, stat } from "node:fs/promises"
import { join } from "node:path"
import { createInterface } from "node:readline"
import { fileURLToPath } from "node:url"
import { messageOf } from "../../../common/failure.ts"
import type { VideoProjectMeta, VideoRenderResult } from "../../../common/records/library.ts"
import type { Host } from "../../host.ts"
import { endProcessTree, startProcess } from "../../processes/processTree.ts"
import { userSearchPath } from "../../processes/programFolders.ts"
import { shippedFile } from "../../shippedFile.ts"
import type { LibraryStore } from "../store.ts"
import { createVideoProjects, type VideoProjects } from "./project.ts"
import type { RenderLine, RenderOrder } from "./renderVideo.ts"
import { createToolchain, type Progress, type VideoToolchain } from "./toolchain.ts"

export interface Videos {
  readonly projects: VideoProjects
  readonly toolchain: VideoToolchain
  /** Renders a document's project and puts the film into the document, unless it is stopped. Never rejects. */
  renderVideoDoc(docId: string, stop?: AbortSignal): Promise<VideoRenderResult>
}

const NOT_INSTALLED = "Remotion is not installed on this machine yet."

export function registerVideos(host: Host, store: LibraryStore): Videos {
  const folder = host.dataFile("video")
  const toolchain = createToolchain(folder, () => userSearchPath(host))
  const projects = createVideoProjects(join(folder, "projects"))

  async function renderVideoDoc(docId: string, stop?: AbortSignal): Promise<VideoRenderResult> {
    const entry = store.find(docId)
    if (!entry) return { ok: false, error: `No Library document with id "${docId}".` }
    if (entry.kind !== "video") return { ok: false, error: `Document "${docId}" is a ${entry.kind}, not a video.` }
    if (!store.fileOf(entry)) return { ok: false, error: "That document has no file in the Library folder." }
    const tell = (progress: Progress) => host.push("onVideoProgress", { scope: "render", ...progress, docId })
    const tellEnd = (result: VideoRenderResult) => {
      tell({ phase: result.ok ? "done" : "error", message: result.ok ? "" : result.error })
      return result
    }
    // The film before plays on until the new one is done.
    return inScratchFolder(host.shell.paths.temp(), async (scratch) => {
      const output = join(scratch, `pmr-video-${docId.replace(/[^\w-]/g, "")}-${Date.now()}.mp4`)
      const result = tellEnd(await renderProject(docId, scratch, output, tell, stop))
      if (!result.ok) return result
      try {
        await store.replaceDocument(docId, output, stop)
        const { width, height, fps, durationInFrames } = result
        projects.noteMeta(docId, { width, height, fps, durationInFrames })
        return result
      } catch (error) {
        const reason = messageOf(error)
        return { ok: false as const, error: `The video rendered but could not be saved into the Library: ${reason}` }
      }
    }).catch((error) => tellEnd({ ok: false, error: messageOf(error) }))
  }

  async function renderProject(
    docId: string,
    scratch: string,
    output: string,
    tell: (progress: Progress) => void,
    stop?: AbortSignal,
  ): Promise<VideoRenderResult> {
    const project = await projects.info(docId)
    if (!project?.exists) return { ok: false, error: "This video has no project to render." }
    if (!(await toolchain.toolchainStatus()).installed) return { ok: false, error: NOT_INSTALLED, needsToolchain: true }
    const browser = host.shell.paths.browser()
    const film = await runRender({ toolchain: folder, project: project.dir, output, browser }, scratch, tell, stop)
    const { size } = await stat(output)
    return { ok: true, bytes: size, ...film, durationSeconds: film.durationInFrames / film.fps }
  }

  host.handle("video.status", toolchain.toolchainStatus)
  host.handle("video.project", (docId) => projects.info(String(docId ?? "")))
  host.handle("video.render", (docId) => renderVideoDoc(String(docId ?? "")))
  host.handle("video.install", async () => {
    const result = await toolchain.installToolchain((progress) =>
      host.push("onVideoProgress", { scope: "install", ...progress }),
    )
    const message = result.ok ? (result.warning ?? "") : result.error
    host.push("onVideoProgress", { scope: "install", phase: result.ok ? "done" : "error", message })
    return result
  })
  return { projects, toolchain, renderVideoDoc }
}

/**
 * Other users of the computer can neither guess this folder nor enter it. It goes with all that the toolchain leaves
 * behind: the film, the compiled project and copies of its assets.
 */
async function inScratchFolder<T>(parent: string, use: (scratch: string) => Promise<T>): Promise<T> {
  const scratch = await mkdtemp(join(parent, "pmr-render-"))
  try {
    return await use(scratch)
  } finally {
    await rm(scratch, { recursive: true, force: true, maxRetries: 5 }).catch(() => {}) // the film counts all the same
  }
}

async function runRender(
  order: Omit<RenderOrder, "bundle">,
  scratch: string,
  onProgress: (progress: Progress) => void,
  stop?: AbortSignal,
): Promise<VideoProjectMeta> {
  const program = fileURLToPath(shippedFile("renderVideo.js"))
  const whole: RenderOrder = { ...order, bundle: join(scratch, "bundle") }
  const child = await startProcess(process.execPath, [program, JSON.stringify(whole)], {
    cwd: order.toolchain,
    env: { ...process.env, TMPDIR: scratch, TEMP: scratch, TMP: scratch },
    stdio: ["ignore", "pipe", "ignore"],
  })
  const end = () => void endProcessTree(child.pid)
  if (stop?.aborted) end()
  else stop?.addEventListener("abort", end, { once: true })
  return new Promise((resolve, reject) => {
    child.once("close", () => {
      stop?.removeEventListener("abort", end)
      reject(new Error(stop?.aborted ? "The user stopped the render." : "The render ended unexpectedly."))
    })
    createInterface(child.stdout!).on("line", (text) => {
      const line = readLine(text)
      if (!line) return
      if ("progress" in line) onProgress(line.progress)
      else if ("film" in line) resolve(line.film)
      else reject(new Error(line.error))
    })
  })
}

/** The toolchain prints on the same channel. */
function readLine(text: string): RenderLine | null {
  try {
    return text.startsWith("{") ? (JSON.parse(text) as RenderLine) : null
  } catch {
    return null
  }
}
