import type { MemoryNote } from "../../../common/records/memory.ts"
import { searchFor } from "../../../common/searchFor.ts"

/** What the graph needs of a note. */
export interface GraphNote extends Pick<MemoryNote, "name" | "tags" | "excerpt" | "pinned"> {
  readonly type: string
}

type Link = readonly [source: number, target: number]

export interface GraphEdge {
  readonly source: string
  readonly target: string
}

/** The shown notes with the links between them. Notes and their links go by their place in the list. */
export interface LinkedNotes {
  readonly notes: readonly GraphNote[]
  readonly placeOf: ReadonlyMap<string, number>
  readonly links: readonly Link[]
  /** The links as one sees them: two notes that link to each other have one line. */
  readonly lines: readonly Link[]
  readonly degrees: readonly number[]
  /** Changes only when a note or a link comes or goes. */
  readonly signature: string
}

/** Links to notes that are not shown are left out. The same notes always stand in the same order. */
export function linkNotes(shown: readonly GraphNote[], edges: readonly GraphEdge[]): LinkedNotes {
  const notes = [...shown].sort((a, b) => (a.name < b.name ? -1 : 1))
  const placeOf = new Map(notes.map(({ name }, place) => [name, place]))
  const degrees = notes.map(() => 0)
  const links = edges.flatMap(({ source, target }): readonly Link[] => {
    const [from, to] = [placeOf.get(source), placeOf.get(target)]
    if (from === undefined || to === undefined) return []
    degrees[from]! += 1
    degrees[to]! += 1
    return [[from, to]]
  })
  const names = notes.map(({ name }) => name)
  const keys = links.map(([from, to]) => `${notes[from]!.name}→${notes[to]!.name}`).sort()
  const pairs = new Set(links.map((link) => link.join()))
  const lines = links.filter(([from, to]) => from < to || !pairs.has(`${to},${from}`))
  return { notes, placeOf, links, lines, degrees, signature: `${names.join("\n")}|${keys.join("\n")}` }
}

export const graphNodeRadius = (degree: number): number => 8 + 3 * Math.sqrt(degree)

/** The notes that a search finds; null while nothing is searched for. */
export function findNotes(notes: readonly GraphNote[], searchText: string): ReadonlySet<string> | null {
  if (!searchText.trim()) return null
  const isMeant = searchFor(searchText.trim())
  return new Set(notes.filter(({ name, tags, excerpt }) => isMeant(name, ...tags, excerpt)).map(({ name }) => name))
}

/** The notes that stand back: those that a search does not find, and those far from the one under the pointer. */
export function dimmedNotes(
  { notes, placeOf, links }: LinkedNotes,
  found: ReadonlySet<string> | null,
  hovered: string | null,
): ReadonlySet<string> {
  const centre = hovered === null ? undefined : placeOf.get(hovered)
  if (!found && centre === undefined) return new Set()
  const near = new Set(links.filter((link) => link.includes(centre ?? -1)).flat())
  const isDimmed = (name: string, place: number) =>
    place !== centre && ((found !== null && !found.has(name)) || (centre !== undefined && !near.has(place)))
  return new Set(notes.filter(({ name }, place) => isDimmed(name, place)).map(({ name }) => name))
}
