/** Elements of a list that two copies share. */
interface Element {
  readonly id: string
  readonly createdAt: number
  readonly role?: string
}

/** The choice between what two copies hold. It says too whose content it is, which may be that of both. */
export interface Choice<Value> {
  readonly value: Value
  readonly isOurs: boolean
  readonly isTheirs: boolean
}

interface Rules<One> {
  /** Of an element that both have. */
  readonly choose: (ours: One, theirs: One, base: One | undefined) => Choice<One>
  readonly isSame: (one: One, other: One) => boolean
}

/**
 * The elements of both lists. One that `base` had stays removed where one side has removed it, unless the other side has
 * changed it since. `ours` itself when it has them all.
 */
export function mergeLists<One extends Element>(
  ours: readonly One[],
  theirs: readonly One[],
  base: readonly One[] | undefined,
  { choose, isSame }: Rules<One>,
): Choice<readonly One[]> {
  if (ours === theirs) return { value: ours, isOurs: true, isTheirs: true }
  const [ourById, theirById, baseById] = [byId(ours), byId(theirs), byId(base ?? [])]
  const chosen = new Map<string, One>()
  let isOurs = true
  let isTheirs = true
  for (const id of new Set([...ourById.keys(), ...theirById.keys()])) {
    const [our, their, before] = [ourById.get(id), theirById.get(id), baseById.get(id)]
    if (our && their) {
      const choice = choose(our, their, before)
      chosen.set(id, choice.value)
      isOurs &&= choice.isOurs
      isTheirs &&= choice.isTheirs
      continue
    }
    const only = (our ?? their)!
    const isRemoved = before !== undefined && isSame(only, before)
    if (!isRemoved) chosen.set(id, only)
    if (isRemoved === Boolean(our)) isOurs = false
    else isTheirs = false
  }
  const order = orderOf(ours, theirs, ourById, theirById)
  const merged = order.flatMap((id) => chosen.get(id) ?? [])
  return {
    value: merged.length === ours.length && merged.every((one, index) => one === ours[index]) ? ours : merged,
    isOurs: isOurs && isInOrder(merged, ours),
    isTheirs: isTheirs && isInOrder(merged, theirs),
  }
}

const byId = <One extends Element>(list: readonly One[]): ReadonlyMap<string, One> =>
  new Map(list.map((one) => [one.id, one]))

const isInOrder = (merged: readonly Element[], list: readonly Element[]) =>
  merged.length === list.length && merged.every(({ id }, index) => id === list[index]!.id)

/** Each side's own elements stay behind the one of both that they follow, and stand there in the order of their times. */
function orderOf(
  ours: readonly Element[],
  theirs: readonly Element[],
  ourById: ReadonlyMap<string, Element>,
  theirById: ReadonlyMap<string, Element>,
): readonly string[] {
  const ourRuns = runsBehind(ours, theirById)
  const theirRuns = runsBehind(theirs, ourById)
  // Lists only grow, so both have what they share in one order. Should they not, any order will do that both find.
  const [ourShared, theirShared] = [[...ourRuns.keys()], [...theirRuns.keys()]]
  const shared = ourShared.join() <= theirShared.join() ? ourShared : theirShared
  return shared.flatMap((id) => [id, ...inTurn(ourRuns.get(id) ?? [], theirRuns.get(id) ?? [])])
}

/** By each shared element what follows it on this side alone; by "" what stands before the first of them. */
function runsBehind(list: readonly Element[], others: ReadonlyMap<string, Element>) {
  let run: Element[] = []
  const runs = new Map<string, readonly Element[]>([["", run]])
  for (const element of list) {
    if (!others.has(element.id)) run.push(element)
    else if (!runs.has(element.id)) {
      run = []
      runs.set(element.id, run)
    }
  }
  return runs
}

/** An answer stays with its question. */
function inTurn(ours: readonly Element[], theirs: readonly Element[]): readonly string[] {
  const [our, their] = [turnsOf(ours), turnsOf(theirs)]
  const order: string[] = []
  while (our.length > 0 || their.length > 0) {
    const next = !their[0] || (our[0] && isEarlier(our[0], their[0])) ? our : their
    order.push(...next.shift()!.map(({ id }) => id))
  }
  return order
}

function turnsOf(run: readonly Element[]): Element[][] {
  const turns: Element[][] = []
  for (const element of run) {
    if (element.role === "assistant" && turns.length > 0) turns.at(-1)!.push(element)
    else turns.push([element])
  }
  return turns
}

function isEarlier([one]: readonly Element[], [other]: readonly Element[]): boolean {
  // What answers the shared question before comes first.
  const [isAnswer, isOtherAnswer] = [one!.role === "assistant", other!.role === "assistant"]
  if (isAnswer !== isOtherAnswer) return isAnswer
  return one!.createdAt === other!.createdAt ? one!.id < other!.id : one!.createdAt < other!.createdAt
}
