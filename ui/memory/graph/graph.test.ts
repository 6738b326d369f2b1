import { assert, test } from "vitest"
import { GraphLayout, type LayoutTask, type Positions } from "./graphLayout.ts"
import { fittedGraph } from "./graphView.ts"
import { dimmedNotes, findNotes, linkNotes } from "./linkedNotes.ts"

const note = (name: string, excerpt = "", tags: readonly string[] = []) => ({ name, type: "fact", excerpt, tags })
const notes = [note("Plan"), note("Acme", "a client"), note("Rates", "", ["client"]), note("Other")]
const graph = linkNotes(notes, [
  { source: "Plan", target: "Acme" },
  { source: "Acme", target: "Plan" },
  { source: "Acme", target: "Hidden" },
])
const nameOf = (place: number) => graph.notes[place]!.name

test("links count only between shown notes, and two that answer each other are one line", () => {
  assert.deepEqual(
    graph.notes.map(({ name }, place) => [name, graph.degrees[place]]),
    [
      ["Acme", 2],
      ["Other", 0],
      ["Plan", 2],
      ["Rates", 0],
    ],
  )
  assert.deepEqual(
    graph.lines.map(([from, to]) => [nameOf(from), nameOf(to)]),
    [["Acme", "Plan"]],
  )
})

const focuses: readonly [search: string, hovered: string | null, dimmed: readonly string[]][] = [
  [" ", null, []],
  ["CLIENT", null, ["Other", "Plan"]],
  ["nothing", null, ["Acme", "Other", "Plan", "Rates"]],
  ["", "Plan", ["Other", "Rates"]],
  ["rates", "Acme", ["Other", "Plan", "Rates"]],
  ["", "Gone", []],
]

test.each(focuses)("searching for %j with the pointer on %s dims %j", (search, hovered, dimmed) => {
  assert.deepEqual([...dimmedNotes(graph, findNotes(graph.notes, search), hovered)], dimmed)
})

test("notes keep their places when others come, go and return", () => {
  let shown: Positions = new Float32Array()
  const layout = new GraphLayout((positions) => {
    shown = positions
  })
  const show = (names: readonly string[], held: LayoutTask["held"] = new Map()) => {
    layout.show({ names, degrees: names.map(() => 0), links: [], held, isStill: true })
    return new Map(names.map((name, place) => [name, shown.slice(place * 2, place * 2 + 2)]))
  }
  const held = new Map([["a", { x: 500, y: -500 }]])
  assert.deepEqual([...show(["a", "b", "c"], held).get("a")!], [500, -500])
  const far = show(["a", "b"], held).get("b")!
  const again = show(["a", "b", "c"], held)
  assert.isBelow(Math.hypot(again.get("b")![0]! - far[0]!, again.get("b")![1]! - far[1]!), 150)
})

test("a graph is fitted into the middle of its area, and not blown up", () => {
  const area = { width: 1000, height: 600 }
  assert.deepEqual(fittedGraph(new Float32Array([100, 100]), [0], area), { zoom: 1.15, x: 385, y: 185 })
  assert.equal(fittedGraph(new Float32Array([0, 0, 90_000, 0]), [0, 0], area)?.zoom, 0.1)
  assert.isNull(fittedGraph(new Float32Array(), [], area))
})
