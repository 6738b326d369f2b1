import { countOf } from "./countOf.ts"
import { searchFor, searchForm } from "./searchFor.ts"
import { inOneLine } from "./tools/visibleText.ts"

// Users and models call things by their names, and several things may have one name. None of them is taken on a guess:
// the next step may delete it.

/** Things of one kind, which are called by their ids or names. */
export interface NamedThings<Item extends { readonly id: string }> {
  /** What one of them is called: "project". */
  readonly kind: string
  readonly items: readonly Item[]
  readonly nameOf: (item: Item) => string
  /** What tells an item from others of its name: its folder, a date, an owner. */
  readonly apart: (item: Item) => string
  /** Put away, so another one of its name is meant before it. */
  readonly isAside?: (item: Item) => boolean
}

export interface LookUp<Item> {
  /** A part of a name will do, where no whole name fits. */
  readonly partly?: boolean
  /** Of several that fit, those are meant for which this holds, if there are any. */
  readonly isMeant?: (item: Item) => boolean
}

const MOST_LISTED = 12

/** The one thing that the reference fits, or nothing. Throws what the model is told when it fits several. */
export function findNamed<Item extends { readonly id: string }>(
  things: NamedThings<Item>,
  reference: string,
  { partly = false, isMeant = () => false }: LookUp<Item> = {},
): Item | undefined {
  const { items, nameOf, isAside = () => false } = things
  const wanted = reference.trim()
  if (!wanted) return undefined
  const byId = items.find(({ id }) => id === wanted)
  if (byId) return byId
  const named = items.filter((item) => isSameName(nameOf(item), wanted))
  const holds = searchFor(wanted)
  const fitting = named.length > 0 || !partly ? named : items.filter((item) => holds(nameOf(item)))
  const left = [isMeant, (item: Item) => !isAside(item), (item: Item) => nameOf(item).trim() === wanted].reduce(
    (among, isLikely) => (among.some(isLikely) ? among.filter(isLikely) : among),
    fitting,
  )
  if (left.length > 1) throw new Error(severalFit(things, wanted, left))
  return left[0]
}

export const isSameName = (name: string, other: string): boolean => searchForm(name.trim()) === searchForm(other.trim())

function severalFit<Item extends { readonly id: string }>(
  { kind, nameOf, apart }: NamedThings<Item>,
  wanted: string,
  fitting: readonly Item[],
): string {
  const listed = fitting
    .slice(0, MOST_LISTED)
    .map((item) => `"${inOneLine(nameOf(item))}": id ${item.id}, ${inOneLine(apart(item))}`)
  const more = fitting.length > MOST_LISTED ? ` · and ${fitting.length - MOST_LISTED} more` : ""
  return `"${wanted}" matches ${countOf(fitting.length, kind)} (${listed.join(" · ")}${more}) - pass the id of the one that is meant, or ask the user which one that is.`
}

/** Answers what tells one of the items apart, where another one has its name or it was put away. */
export function whatTellsApart<Item extends { readonly id: string }>({
  items,
  nameOf,
  apart,
  isAside,
}: NamedThings<Item>): (item: Item) => string | undefined {
  const formOf = (item: Item) => searchForm(nameOf(item).trim())
  const named = new Map<string, Item[]>()
  for (const item of items) {
    const form = formOf(item)
    const known = named.get(form)
    if (known) known.push(item)
    else named.set(form, [item])
  }
  return (item) => {
    const hasNamesake = named.get(formOf(item))?.some(({ id }) => id !== item.id)
    return hasNamesake || isAside?.(item) ? inOneLine(apart(item)) : undefined
  }
}

/** Names for a question, each with what tells it apart. */
export function namesApart<Item extends { readonly id: string }>(
  things: NamedThings<Item>,
  asked: readonly Item[],
): string {
  const noteOf = whatTellsApart(things)
  const named = asked.map((item) => {
    const name = `"${inOneLine(things.nameOf(item))}"`
    const note = noteOf(item)
    return note ? `${name} (${note})` : name
  })
  return named.join(", ")
}
