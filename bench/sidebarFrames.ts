import type { App } from "../test/app.ts"

/** The time between two frames that 19 of 20 keep, against the same window at rest. */
export interface SidebarFrames {
  readonly scrolling: number
  readonly filtering: number
}

/** Needs a workspace with many chats in front of it. */
export function sidebarFrames(app: App): Promise<SidebarFrames> {
  return app.page<SidebarFrames>(`(async () => {
    const frame = () => new Promise(requestAnimationFrame)
    const measure = async (change) => {
      const times = []
      let last = await frame()
      for (let step = 0; step < 300; step++) {
        change(step)
        const now = await frame()
        times.push(now - last)
        last = now
      }
      return times.sort((a, b) => a - b)[285]
    }
    const tree = document.querySelector(".tree")
    const input = document.querySelector(".sidebar input[type=search]")
    const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value").set
    const type = (text) => {
      setValue.call(input, text)
      input.dispatchEvent(new Event("input", { bubbles: true }))
    }
    const typed = "chat 12"
    const atRest = await measure(() => {})
    const scrolling = await measure(() => { tree.scrollTop += 80 })
    // A letter each 100 ms, as a fast typist.
    const filtering = await measure((step) => { if (step % 6 === 0) type(typed.slice(0, (step / 6) % (typed.length + 1))) })
    type("")
    return { scrolling: scrolling / atRest, filtering: filtering / atRest }
  })()`)
}
