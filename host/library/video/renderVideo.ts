/**
 * A program of its own, which renders one film: it runs what the agent has written, takes minutes, and can be ended. It
 * writes a line of JSON for each step, the last one with the film's facts or the failure.
 */
import { createRequire } from "node:module"
import { join } from "node:path"
import type { VideoProjectMeta } from "../../../common/records/library.ts"
import { sourceError } from "./sourceError.ts"
import type { Progress } from "./toolchain.ts"

export interface RenderOrder {
  readonly toolchain: string
  readonly project: string
  /** The folder for the compiled project. */
  readonly bundle: string
  readonly output: string
  /** An installed browser that draws the frames; without one the toolchain fetches its own. */
  readonly browser: string | null
}

export type RenderLine =
  { readonly progress: Progress } | { readonly film: VideoProjectMeta } | { readonly error: string }

// What is used of the toolchain, which is not there when this program is built.
interface Bundler {
  bundle(options: { entryPoint: string; rootDir: string; publicDir: string; outDir: string }): Promise<string>
}
interface BrowserChoice {
  readonly browserExecutable: string | null
  readonly chromeMode: "chrome-for-testing" | "headless-shell"
}
interface Renderer {
  ensureBrowser(): Promise<unknown>
  getVideoMetadata(
    file: string,
  ): Promise<{ width: number; height: number; fps: number; durationInSeconds: number | null }>
  selectComposition(options: { serveUrl: string; id: string } & BrowserChoice): Promise<VideoProjectMeta>
  renderMedia(
    options: {
      composition: VideoProjectMeta
      serveUrl: string
      codec: "h264"
      outputLocation: string
      overwrite: true
      onProgress(state: { readonly progress: number }): void
    } & BrowserChoice,
  ): Promise<unknown>
}

const tell = (line: RenderLine) => process.stdout.write(`${JSON.stringify(line)}\n`)

async function render({ toolchain, project, bundle: outDir, output, browser }: RenderOrder): Promise<VideoProjectMeta> {
  const load = createRequire(join(toolchain, "package.json"))
  const choice: BrowserChoice = {
    browserExecutable: browser,
    chromeMode: browser ? "chrome-for-testing" : "headless-shell",
  }
  const renderer: Renderer = load("@remotion/renderer")
  tell({ progress: { phase: "browser" } })
  if (!browser) await renderer.ensureBrowser()

  tell({ progress: { phase: "bundle" } })
  const { bundle }: Bundler = load("@remotion/bundler")
  const serveUrl = await bundle({
    entryPoint: join(project, "src/index.ts"),
    rootDir: project,
    publicDir: join(project, "public"),
    outDir,
  })

  tell({ progress: { phase: "composition" } })
  const composition = await renderer.selectComposition({ serveUrl, id: "Main", ...choice })
  await renderer.renderMedia({
    composition,
    serveUrl,
    codec: "h264",
    outputLocation: output,
    overwrite: true,
    onProgress: ({ progress }) => tell({ progress: { phase: "render", percent: progress } }),
    ...choice,
  })
  const { width, height, fps, durationInSeconds } = await renderer.getVideoMetadata(output)
  // A sound track goes on for a moment behind the last frame.
  const durationInFrames = Math.min(composition.durationInFrames, Math.round((durationInSeconds ?? Infinity) * fps))
  return { width, height, fps, durationInFrames }
}

const order: RenderOrder = JSON.parse(process.argv[2] ?? "{}")
render(order).then(
  (film) => {
    tell({ film })
    process.exit(0) // the toolchain keeps servers open
  },
  (error) => {
    tell({ error: sourceError(error, order.project, order.bundle) })
    process.exit(1)
  },
)
