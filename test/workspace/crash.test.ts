import { existsSync, readdirSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import type { AppStore } from "../../ui/state/store.ts"
import { type App, startApp, store } from "../app.ts"

type Workspace = Pick<AppStore, "chats" | "projects">

/** Changes chats and projects without a pause, and saves after every change as a closing page does. */
const work = `void (async () => {
  const state = __pmrStore.getState
  for (let step = 0; ; step++) {
    const projectId = step % 10 ? state().projects.at(-1)?.id : state().createProject("P" + step)
    const ids = Object.keys(state().chats)
    if (step % 3 === 0) state().createChat(projectId, { title: "x".repeat(50_000) })
    if (step % 3 === 1) state().moveChatTo(ids[step % ids.length], { projectId })
    if (step % 7 === 2) state().deleteChat(ids[1])
    window.dispatchEvent(new Event("pagehide"))
    await new Promise((resolve) => setTimeout(resolve))
  }
})()`

async function restored(app: App): Promise<Workspace> {
  await app.waitUntil(`${store}.auth.status !== "unknown"`)
  const { chats, projects } = await app.page<Workspace>(`(({ chats, projects }) => ({ chats, projects }))(${store})`)
  return { chats, projects }
}

test("a crash in the middle of saving leaves every chat whole and in one list", async () => {
  const app = await startApp()
  try {
    await restored(app)
    const kept = await app.page<string>(`${store}.createChat(undefined, { title: "Kept" })`)
    const chatFolder = join(app.userData, "appstate/chats")
    const saved = () => (existsSync(chatFolder) ? readdirSync(chatFolder).length : 0)
    for (const more of [5, 7]) {
      const before = saved()
      await app.page(work)
      await expect.poll(saved, { interval: 5, timeout: 60_000 }).toBeGreaterThan(before + more)
      await app.kill()
      await app.start()
      const { chats, projects } = await restored(app)
      const filed = projects.flatMap((project) => project.chatIds.map((id) => [id, project.id]))
      expect(filed.toSorted()).toEqual(
        Object.values(chats)
          .map(({ id, projectId }) => [id, projectId])
          .toSorted(),
      )
      expect(filed.length).toBeGreaterThan(3)
      expect(chats[kept]?.title).toBe("Kept")
      // The work never removes a project, and numbers them in tens.
      expect(projects.map(({ name }) => name)).toEqual(expect.arrayContaining(["P0", "P10"]))
      const files = readdirSync(join(app.userData, "appstate"), { recursive: true, encoding: "utf8" })
      expect(files.filter((name) => name.includes(".corrupt-"))).toEqual([])
      expect(files.filter((name) => /^chats.+\.json$/.test(name))).toHaveLength(filed.length)
    }
  } finally {
    await app.close()
  }
})
