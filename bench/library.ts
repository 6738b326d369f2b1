import type { App } from "../test/app.ts"

const CARDS = 5

/** A Library of 500 documents: milliseconds for its list, for each card picture, and until its view can be seen. */
export async function libraryTimes(app: App): Promise<{ list: number[]; card: number[]; view: number }> {
  return app.page(`(async () => {
    const time = async (work) => {
      const start = performance.now()
      await work()
      return performance.now() - start
    }
    const text = "Long enough to be a document.\\n\\n".repeat(30)
    for (let n = 0; n < 500; n++) await pmr.library.save({ title: "Document " + n, kind: "markdown" }, "# " + n + "\\n" + text)
    const documents = await pmr.library.list()
    const list = []
    for (let round = 0; round < 20; round++) list.push(await time(() => pmr.library.list()))
    const card = []
    // The first one waits for the browser that draws them.
    for (const { id } of documents.slice(-${CARDS + 1})) card.push(await time(() => pmr.library.thumb({ id })))
    const view = await time(async () => {
      __pmrStore.getState().setNav("library")
      while (!document.querySelector(".doc-card")) await new Promise(requestAnimationFrame)
    })
    __pmrStore.getState().setNav("sessions")
    return { list, card: card.slice(1), view }
  })()`)
}
