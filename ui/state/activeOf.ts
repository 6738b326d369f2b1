/** What the screen shows of a list: the one that is named, else the first. */
export const activeOf = <Item extends { readonly id: string }>(list: readonly Item[], id: string): Item | undefined =>
  list.find((item) => item.id === id) ?? list[0]
