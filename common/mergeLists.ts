import { isSame } from "./isSame.ts"

// Two copies of something in which both sides have worked, in one. `base`, where it is known, is what both began from.

/** Decides on what both sides have changed, each in a way of its own. */
type Settle<Value> = (ours: Value, theirs: Value, base: Value | undefined) => Value
type IsSame = (one: unknown, other: unknown) => boolean

/** What only one side has changed is as that side says. */
export function mergeValues<Value>(
  ours: Value,
  theirs: Value,
  base: unknown,
  settle: () => Value,
  areSame: IsSame = isSame,
): Value {
  if (areSame(ours, theirs) || areSame(theirs, base)) return ours
  return areSame(ours, base) ? theirs : settle()
}

/** What one side has removed is gone, unless the other one has changed it since. */
function mergeEntries<Value>(
  ours: ReadonlyMap<string, Value>,
  theirs: ReadonlyMap<string, Value>,
  base: ReadonlyMap<string, Value>,
  settle: Settle<Value>,
  areSame?: IsSame,
): ReadonlyMap<string, Value> {
  const merged = new Map<string, Value>()
  for (const key of new Set([...ours.keys(), ...theirs.keys()])) {
    const [our, their, old] = [ours.get(key), theirs.get(key), base.get(key)]
    const settleBoth = () => (our === undefined || their === undefined ? (our ?? their) : settle(our, their, old))
    const value = mergeValues(our, their, old, settleBoth, areSame)
    if (value !== undefined) merged.set(key, value)
  }
  return merged
}

type ById<Value> = Readonly<Record<string, Value>>

/** `ours` itself when it holds all that counts. */
export function mergeRecords<Value>(
  ours: ById<Value> = {},
  theirs: ById<Value> = {},
  base: ById<Value> = {},
  settle: Settle<Value>,
): ById<Value> {
  const [our, their, old] = [ours, theirs, base].map((record) => new Map(Object.entries(record)))
  const merged = mergeEntries(our!, their!, old!, settle)
  const isOurs = merged.size === our!.size && [...merged].every(([key, value]) => value === ours[key])
  return isOurs ? ours : Object.fromEntries(merged)
}

/** An element of a list: an id, or a record that has one. */
type Element = string | { readonly id: string; readonly createdAt?: number; readonly role?: string }

const idOf = (element: Element): string => (typeof element === "string" ? element : element.id)

const byId = <One extends Element>(list: readonly One[]): ReadonlyMap<string, One> =>
  new Map(list.map((one) => [idOf(one), one]))

/** `ours` itself when it holds all that counts, in this order. */
export function mergeLists<One extends Element>(
  ours: readonly One[] = [],
  theirs: readonly One[] = [],
  base: readonly One[] = [],
  settle: Settle<One> = (our) => our,
  areSame?: IsSame,
): readonly One[] {
  if (ours === theirs || theirs === base) return ours
  const [ourById, theirById] = [byId(ours), byId(theirs)]
  const elements = mergeEntries(ourById, theirById, byId(base), settle, areSame)
  const merged = orderOf(ours, theirs, base, ourById, theirById).flatMap((id) => elements.get(id) ?? [])
  return merged.length === ours.length && merged.every((one, index) => one === ours[index]) ? ours : merged
}

/** Each side's own elements stay behind the one of both that they follow, and stand there in the order of their times. */
function orderOf(
  ours: readonly Element[],
  theirs: readonly Element[],
  base: readonly Element[],
  ourById: ReadonlyMap<string, Element>,
  theirById: ReadonlyMap<string, Element>,
): readonly string[] {
  const ourRuns = runsBehind(ours, theirById)
  const theirRuns = runsBehind(theirs, ourById)
  const [ourShared, theirShared] = [[...ourRuns.keys()], [...theirRuns.keys()]]
  const baseShared = ["", ...base.map(idOf).filter((id) => ourRuns.has(id))]
  // Where both have moved elements, any order will do that both find.
  const earlier = () => (ourShared.join() <= theirShared.join() ? ourShared : theirShared)
  const shared = mergeValues(ourShared, theirShared, baseShared, earlier)
  return shared.flatMap((id) => [id, ...inTurn(ourRuns.get(id) ?? [], theirRuns.get(id) ?? [])])
}

/** By each shared element what follows it on this side alone; by "" what stands before the first of them. */
function runsBehind(list: readonly Element[], others: ReadonlyMap<string, Element>) {
  let run: Element[] = []
  const runs = new Map<string, readonly Element[]>([["", run]])
  for (const element of list) {
    const id = idOf(element)
    if (!others.has(id)) run.push(element)
    else if (!runs.has(id)) {
      run = []
      runs.set(id, run)
    }
  }
  return runs
}

/** An answer stays with its question. */
function inTurn(ours: readonly Element[], theirs: readonly Element[]): readonly string[] {
  const [our, their] = [turnsOf(ours), turnsOf(theirs)]
  const order: string[] = []
  while (our.length > 0 || their.length > 0) {
    const next = !their[0] || (our[0] && isEarlier(our[0][0]!, their[0][0]!)) ? our : their
    order.push(...next.shift()!.map(idOf))
  }
  return order
}

const isAnswer = (element: Element) => typeof element !== "string" && element.role === "assistant"

function turnsOf(run: readonly Element[]): Element[][] {
  const turns: Element[][] = []
  for (const element of run) {
    if (isAnswer(element) && turns.length > 0) turns.at(-1)!.push(element)
    else turns.push([element])
  }
  return turns
}

function isEarlier(one: Element, other: Element): boolean {
  // What answers the shared question before comes first.
  if (isAnswer(one) !== isAnswer(other)) return isAnswer(one)
  const [time, otherTime] = [one, other].map((element) => (typeof element === "string" ? undefined : element.createdAt))
  // What has no time stands as the others have it, with ours behind.
  if (time === undefined || otherTime === undefined) return false
  return time === otherTime ? idOf(one) < idOf(other) : time < otherTime
}
