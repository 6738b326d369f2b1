import { GraphLayout, type LayoutTask, type Positions } from "./graphLayout.ts"
import type { Point } from "./heldPlaces.ts"

/** What the page asks of the layout. */
export type LayoutRequest =
  | { readonly kind: "show"; readonly task: LayoutTask }
  | { readonly kind: "move"; readonly name: string; readonly point: Point }
  | { readonly kind: "drop" }
  | { readonly kind: "release"; readonly names: readonly string[] }

export interface LayoutNews {
  readonly positions: Positions
  readonly isAtRest: boolean
  /** Counts the tasks, because an answer to the one before may still be on its way. */
  readonly task: number
}

let taskCount = 0

const layout = new GraphLayout((positions, isAtRest) => {
  const news: LayoutNews = { positions, isAtRest, task: taskCount }
  postMessage(news, { transfer: [positions.buffer] })
})

self.onmessage = ({ data }: MessageEvent<LayoutRequest>) => {
  switch (data.kind) {
    case "show":
      taskCount += 1
      return layout.show(data.task)
    case "move":
      return layout.move(data.name, data.point)
    case "drop":
      return layout.drop()
    case "release":
      return layout.release(data.names)
  }
}
