import { readdirSync, statSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { startApp, store } from "../test/app.ts"
import { writeWorkspace } from "./savedWorkspace.ts"

const CHATS = 3000

/** What a quit writes into the workspace, in megabytes, when none of 3,000 chats has changed. */
export async function quitMegabytes(): Promise<number> {
  const app = await startApp({
    prepare: (userData) => {
      const segments = [{ kind: "text", text: "A few words. ".repeat(1000) }]
      const messages = [{ id: "m", role: "user", createdAt: 1, segments }]
      writeWorkspace(
        userData,
        Array.from({ length: CHATS }, (_, index) => ({ id: `chat${index}`, model: "auto", messages })),
      )
    },
  })
  try {
    await app.page(`${store}.patchSettings({ syncChats: false })`)
    await app.restart()
    await wait(1000)
    const before = Date.now()
    await app.quit()
    const files = ["", "appstate", "appstate/chats"].flatMap((folder) =>
      readdirSync(join(app.userData, folder), { withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map(({ name }) => statSync(join(app.userData, folder, name))),
    )
    return files.reduce((sum, { ctimeMs, size }) => (ctimeMs >= before ? sum + size : sum), 0) / 1e6
  } finally {
    await app.close()
  }
}
