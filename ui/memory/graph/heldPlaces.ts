import { isRecord, parseJson } from "../../../common/json.ts"

export interface Point {
  readonly x: number
  readonly y: number
}

export type HeldPlaces = ReadonlyMap<string, Point>

const MEMORY_GRAPH_PINS_KEY = "pmr.memoryGraph.pins.v1"

/** Where the user has put notes by hand on this computer. What cannot be read or kept is done without. */
export function readHeldPlaces(): HeldPlaces {
  try {
    const stored = parseJson(localStorage.getItem(MEMORY_GRAPH_PINS_KEY) ?? "")
    const places = Object.entries(isRecord(stored) ? stored : {})
    return new Map(places.filter((entry): entry is [string, Point] => isPoint(entry[1])))
  } catch {
    return new Map()
  }
}

export function keepHeldPlaces(places: HeldPlaces): void {
  try {
    localStorage.setItem(MEMORY_GRAPH_PINS_KEY, JSON.stringify(Object.fromEntries(places)))
  } catch {
    // They hold until the page is left.
  }
}

const isPoint = (value: unknown): value is Point =>
  isRecord(value) && Number.isFinite(value.x) && Number.isFinite(value.y)
