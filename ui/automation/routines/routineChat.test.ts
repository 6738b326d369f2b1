import { expect, test } from "vitest"
import { useAppStore } from "../../state/store.ts"
import { bringBack } from "./routineChat.ts"

test("archived chats whose project is gone come back into one project without a folder", () => {
  const app = useAppStore.getState()
  app.createProject("Home", "/home/work")
  const garden = app.createProject("Garden")
  const ids = ["Water", "Weed"].map((title) => app.createChat(garden, { title }))
  for (const id of ids) app.archiveChat(id)
  app.deleteProject(garden)
  for (const id of ids) bringBack(id)
  const { projects } = useAppStore.getState()
  expect(projects.filter(({ chatIds }) => ids.some((id) => chatIds.includes(id)))).toMatchObject([
    { name: "Workspace", path: "", chatIds: ids.toReversed() },
  ])
})
