import { mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { dirname, join } from "node:path"
import { assert, test } from "vitest"
import type { VideoRenderResult } from "../../common/records/library.ts"
import type { ToolResult } from "../../common/records/tools.ts"
import { startApp } from "../app.ts"

/** In place of the toolchain, which the user installs: the film is the text of its source. */
const standIns = {
  ".package-lock.json": "{}",
  "@remotion/bundler/index.js": `
    exports.bundle = async ({ entryPoint }) => require("node:path").join(entryPoint, "../Video.tsx")`,
  "@remotion/renderer/index.js": `
    const { copyFileSync, readFileSync } = require("node:fs")
    exports.selectComposition = async ({ serveUrl }) => {
      if (readFileSync(serveUrl, "utf8").includes("oops")) throw new Error("Failed to build\\n" + serveUrl + ":1 oops")
      return { width: 640, height: 360, fps: 15, durationInFrames: 60 }
    }
    exports.renderMedia = async ({ serveUrl, outputLocation, onProgress }) => {
      onProgress({ progress: 0.5 })
      copyFileSync(serveUrl, outputLocation)
    }`,
}

function installStandIns(userData: string): void {
  for (const [name, text] of Object.entries(standIns)) {
    const file = join(userData, "video/node_modules", name)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
  }
}

test("the agent's film takes the place of the one before, unless its source is broken", async () => {
  const app = await startApp({ prepare: installStandIns })
  try {
    const { result } = await app.bridge<ToolResult>("invokeTool", "create_video", { title: "Harbour" }, app.work)
    const { id } = JSON.parse(result ?? "")
    const { dir } = await app.bridge<{ dir: string }>("video.project", id)
    const film = () => readFileSync(join(app.userData, "library", `${id}.mp4`), "utf8")
    const render = (source: string) => {
      writeFileSync(join(dir, "src/Video.tsx"), source)
      return app.bridge<VideoRenderResult>("video.render", id)
    }
    const facts = { width: 640, height: 360, fps: 15, durationInFrames: 60, durationSeconds: 4 }
    assert.deepEqual(await render("ships"), { ok: true, bytes: 5, ...facts })
    assert.equal(film(), "ships")
    assert.deepEqual(await render("oops"), { ok: false, error: "src/Video.tsx:1 oops" })
    assert.equal(film(), "ships")
  } finally {
    await app.close()
  }
})
