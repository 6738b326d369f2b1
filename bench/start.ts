import { join } from "node:path"
import { setTimeout as wait } from "node:timers/promises"
import { type App, startApp, store } from "../test/app.ts"
import { openEmptyWindow } from "./emptyWindow.ts"
import { writeManyChats } from "./manyChats.ts"

const ROUNDS = 9
/** For what a start leaves for later, so that a quit finds the application at rest. */
const SETTLING_MS = 1000

/** In milliseconds, one of each for every round. */
export interface StartTimes {
  readonly own: readonly number[]
  readonly empty: readonly number[]
  /** Until the last chat has followed. */
  readonly whole: readonly number[]
}

/** From the start of the process to the first frame with something to press or to write in. */
export async function startTimes(workspace: "signed out" | "empty" | "1,000 chats"): Promise<StartTimes> {
  const isFull = workspace === "1,000 chats"
  const app = await startApp(isFull ? { prepare: writeManyChats } : {})
  try {
    if (workspace === "signed out") return await alternate(app, ".welcome button")
    await app.bridge("setRemember", true)
    await app.page(`${store}.patchSettings({ keepSignedIn: true, syncChats: false })`)
    await app.signUp()
    return await alternate(app, isFull ? ".app:has([data-chat-id]) textarea" : ".side-new button")
  } finally {
    await app.close()
  }
}

/** Both start on a profile that has been used before; their rounds alternate, so that a busy machine slows both. */
async function alternate(app: App, usable: string): Promise<StartTimes> {
  const own: number[] = []
  const empty: number[] = []
  const whole: number[] = []
  const emptyProfile = join(app.home, "empty")
  await openEmptyWindow(emptyProfile)
  for (let round = 0; round < ROUNDS; round++) {
    await wait(SETTLING_MS)
    await app.quit()
    empty.push(await openEmptyWindow(emptyProfile))
    const start = performance.now()
    await app.start(`new Promise((resolve) => {
      const look = () => document.querySelector("${usable}") ? setTimeout(resolve, 0, true) : requestAnimationFrame(look)
      requestAnimationFrame(look)
    })`)
    own.push(performance.now() - start)
    await app.waitUntil(`${store}.comingChatIds.length === 0`)
    whole.push(performance.now() - start)
  }
  return { own, empty, whole }
}
