import { assert, test } from "vitest"
import { centredView, fittedView, zoomedView } from "./canvasView.ts"

const box = { width: 1000, height: 600 }

test("a drawing is fitted into its box, but never too small to read or blown up", () => {
  const zooms = [360, 1000, 100_000].map((width) => fittedView(box, { width, height: 240 }).zoom)
  assert.deepEqual(zooms, [1.3, 0.9, 0.3])
  assert.deepEqual(fittedView(box, { width: 1000, height: 500 }), { zoom: 0.9, x: 50, y: 75 })
})

test("zooming keeps the point under the pointer, and has its limits", () => {
  const view = { x: 10, y: 20, zoom: 1 }
  const at = { x: 110, y: 220 }
  const nearer = zoomedView(view, 2, at)
  assert.deepEqual(nearer, { zoom: 2, x: -90, y: -180 })
  assert.equal(zoomedView(nearer, 9, at).zoom, 2.4)
  assert.deepEqual(centredView(nearer, box, { x: 100, y: 100 }), { zoom: 2, x: 300, y: 100 })
})
