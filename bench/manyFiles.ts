import { mkdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { App } from "../test/app.ts"

const FILES = 50_000

/** How long small requests to the host take while the agent lists a folder of 50,000 files. */
export async function requestsWhileListing(app: App): Promise<number[]> {
  const folder = join(app.work, "pictures")
  mkdirSync(folder)
  for (let file = 0; file < FILES; file++) writeFileSync(join(folder, `picture ${file}.jpg`), "")
  return app.page<number[]>(`(async () => {
    let isListed = false
    const listing = pmr.invokeTool("list_dir", { path: "pictures" }, ${JSON.stringify(app.work)}).then(({ result }) => {
      if (JSON.parse(result).length !== ${FILES}) throw new Error("The folder was not listed whole.")
      isListed = true
    })
    const times = []
    while (!isListed) {
      const asked = performance.now()
      await pmr.appProfile()
      times.push(performance.now() - asked)
      await new Promise((resolve) => setTimeout(resolve, 5))
    }
    await listing
    return times
  })()`)
}
